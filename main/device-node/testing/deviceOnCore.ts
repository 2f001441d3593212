import { createCoreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createLocalCore } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import { generateIdentity } from '../keys/deviceIdentityCore.ts';
import { NativeArtifactActions } from '../nativeArtifactActions.ts';

/** A signed-in session as Core describes it; another letter is another one. */
export const testContext = (letter: string): ProductContext => ({
  contextId: `context_${letter.repeat(32)}`,
  product: 'veskbrell',
  productForm: 'veskbrell_desktop_shell',
  sessionGeneration: 1,
});

/** A desktop that is signed in at a local Core of its own. Its tokens lie open, to be changed in the middle. */
export async function deviceOnCore(t: { after(work: () => Promise<void>): void }) {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const log = recordingLog();
  const signIn = async (person = core.people.user) => {
    const { body } = await createTestDesktop(core).login(person);
    return { token: String(body.token), userId: String(body.user.id) };
  };
  const user = await signIn();
  const held = {
    identity: generateIdentity(),
    userToken: user.token,
    deviceToken: '',
    hubHeartbeatAt: 0,
    noted: 0,
    context: testContext('a'),
  };
  const cooldown = createCoreUserCooldown(clock);
  const actions = new NativeArtifactActions({
    coreBaseUrl: core.gatewayUrl,
    getIdentity: () => held.identity,
    getUserToken: () => held.userToken,
    getDeviceToken: () => held.deviceToken,
    setDeviceToken: token => {
      held.deviceToken = token;
    },
    currentContextBinding: () => held.context,
    lastDeviceHeartbeatAt: () => held.hubHeartbeatAt,
    noteDeviceHeartbeat: () => {
      held.noted++;
    },
    log,
    clock,
    cooldown,
  });
  return { clock, cooldown, core, log, held, user, signIn, actions };
}
