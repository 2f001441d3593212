/** The hub's chats, signed in to a local Core, with all that the window is told. */
import type { TestContext } from 'node:test';
import { EMPTY_PRODUCT_CONTEXT_FACTS } from '../../../core-adapter/core-access/productContextFacts.ts';
import { RateLimitCircuit } from '../../../core-adapter/core-access/rateLimitCircuit.ts';
import { systemClock } from '../../../shared/clock.ts';
import { recordingLog } from '../../../shared/log.ts';
import { createLocalCore, type LocalCore } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import type { EventPayloads } from '../../../window-contract/eventPayloads.ts';
import { createIdentityLifetime } from '../../account/session/identityLifetime.ts';
import { RunStartWhileHidden } from '../../device-node/polling/devicePollPause.ts';
import { createHubRequests } from '../../shared/core-requests/fetchJson.ts';
import { createUserRequests } from '../../shared/core-requests/userRequests.ts';
import { type ChatOptions, openChat } from '../chat.ts';
import { chatHandlers } from '../chatHandlers.ts';

export type TestChat = Awaited<ReturnType<typeof startTestChat>>;
type Told = {
  [Channel in keyof EventPayloads]: { channel: Channel; payload: EventPayloads[Channel] };
}[keyof EventPayloads];

export async function startTestChat(
  t: TestContext,
  { core: given, clock = systemClock, ...options }: Partial<ChatOptions> & { core?: LocalCore } = {},
) {
  const core = given ?? (await createLocalCore());
  if (!given) t.after(core.close);
  const log = recordingLog();
  const lifetime = createIdentityLifetime();
  const account = { token: '', user: null as unknown, isLeaving: false };
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const { fetchJson } = createHubRequests({ log, clock, circuit: new RateLimitCircuit(log.warn, clock), bases });
  const userRequests = createUserRequests({ fetchJson, userToken: () => account.token, bases });

  const told: Told[] = [];
  const waiting = new Set<() => void>();
  const stored = new Map<string, unknown>();
  const chat = openChat({
    store: {
      get: key => structuredClone(stored.get(key)),
      set: (key, value) => void stored.set(key, structuredClone(value)),
      delete: key => void stored.delete(key),
    },
    bases,
    fetchJson,
    userRequests,
    lifetime,
    clock,
    session: {
      token: () => account.token,
      user: () => account.user,
      get signOutInFlight() {
        return account.isLeaving;
      },
    },
    productContext: { currentProductContext: () => null, productContextFacts: () => EMPTY_PRODUCT_CONTEXT_FACTS },
    sendToRenderer(channel, payload) {
      // As it crosses to the page.
      told.push({ channel, payload: structuredClone(payload) } as Told);
      for (const look of [...waiting]) look();
    },
    inConversation: (_sessionId, work) => work(),
    hiddenStart: new RunStartWhileHidden(),
    activity: { note() {} },
    signer: { chatOrigin: () => null },
    uploadedAttachments: { has: () => false },
    sendGatedApproval: () => Promise.reject(new Error('No approval was expected.')),
    log: { hub: log, durableRun: log },
    ...options,
  });
  t.after(chat.stop);

  /** Signs in as one of the people of the local Core, in place of whoever was. */
  async function signIn(person = core.people.user) {
    const desktop = createTestDesktop(core);
    await desktop.login(person);
    lifetime.generation += 1;
    account.token = desktop.token;
    account.user = { id: person.email };
    return desktop;
  }
  const desktop = await signIn();

  return {
    core,
    chat,
    log,
    lifetime,
    account,
    desktop,
    signIn,
    told,
    handlers: chatHandlers(chat),
    /** What the window was told on a channel. */
    on: <Channel extends keyof EventPayloads>(channel: Channel) =>
      told.filter(one => one.channel === channel).map(one => one.payload as EventPayloads[Channel]),
    /** The first event that passes, now or as soon as it comes. */
    heard<Channel extends keyof EventPayloads>(
      channel: Channel,
      passes: (payload: EventPayloads[Channel]) => boolean = () => true,
    ): Promise<EventPayloads[Channel]> {
      return new Promise(resolve => {
        const look = () => {
          const found = told.find(one => one.channel === channel && passes(one.payload as EventPayloads[Channel]));
          if (!found) return;
          waiting.delete(look);
          resolve(found.payload as EventPayloads[Channel]);
        };
        waiting.add(look);
        look();
      });
    },
  };
}
