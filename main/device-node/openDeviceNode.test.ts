import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { silentLog } from '../../shared/log.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { openKeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createSecrets } from '../shared/stores/secrets.ts';
import { createTestEncryption } from '../shared/stores/testing/testEncryption.ts';
import { openDeviceNode } from './openDeviceNode.ts';

const userData = fs.mkdtempSync(join(tmpdir(), 'device-node-'));
after(() => fs.rmSync(userData, { recursive: true, force: true }));

test('a desktop registers once, and works on as the same device after a restart', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { encryption } = createTestEncryption();
  const start = () => {
    const store = openKeyValueStore({ path: join(userData, 'settings.json'), log: silentLog });
    const secrets = createSecrets({ store, encryption, memoryOnly: false, log: silentLog });
    const refused = () => Promise.reject(new Error('no box'));
    const node = openDeviceNode(
      {
        userData,
        appVersion: '1.0.0',
        memoryOnly: false,
        log: { identity: silentLog, device: silentLog },
        boxes: { showSaveDialog: refused, showOpenDialog: refused },
      },
      {
        secrets,
        userId: () => core.people.user.userId,
        currentContextBinding: () => null,
        abilities: () => ({ computer: null, appScriptsOn: false }),
        deviceModel: () => null,
        clearRevocationAlert: () => {},
        sendQueuedSignOuts: async () => {},
        bases: { bff: core.bffUrl, gateway: core.gatewayUrl },
        fetchJson: createHubRequests({ log: silentLog }).fetchJson,
      },
    );
    return { node, secrets };
  };
  const claim = (node: ReturnType<typeof start>['node']) =>
    node.actions.signedCoreRequest('POST', signedDeviceRoutes.claim.path(), { capabilities: [], leaseSeconds: 120 });

  const first = start();
  assert.deepEqual(await first.node.remoteApprovalKey.resolve(), { state: 'none', reason: 'signed_out' });
  const { token } = (await createTestDesktop(core).login()).body;
  first.secrets.setStoredSecret('userToken', token);
  await first.node.desktop.registerDesktopDevice(token);
  assert.deepEqual(await claim(first.node), { ok: true, work: null });

  const { node } = start();
  assert.equal(node.actions.deviceNodeId, first.node.actions.deviceNodeId);
  assert.deepEqual(await claim(node), { ok: true, work: null });
  assert.equal((await node.remoteApprovalKey.resolve()).state, 'pin');
  assert.ok(node.signer.remoteControlThread({ conversationId: 'c1', enabled: true }));
  const onDisk = fs
    .readdirSync(userData, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => fs.readFileSync(join(entry.parentPath, entry.name), 'utf8'))
    .join();
  assert.doesNotMatch(onDisk, new RegExp(`PRIVATE KEY|${token}`));
});
