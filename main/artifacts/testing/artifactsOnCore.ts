import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NewVersion } from '../../../stand-ins/core/chat/artifacts.ts';
import type { NativeArtifactCommand } from '../../../window-contract/requests/artifactNative.ts';
import { createApprovalReviewGate } from '../../approvals/approvalReviewGate.ts';
import { createGatedApprovalSender } from '../../approvals/gatedApprovalSender.ts';
import { deviceOnCore } from '../../device-node/testing/deviceOnCore.ts';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { openArtifacts } from '../openArtifacts.ts';

/** A desktop at a local Core, with a disk of its own and somebody who answers its boxes. */
export async function artifactsOnCore(t: { after(work: () => Promise<void>): void }, under = tmpdir()) {
  const device = await deviceOnCore(t);
  const { core, clock, log, held, user, actions } = device;
  const folder = await fs.realpath(await fs.mkdtemp(join(under, 'artifacts-')));
  t.after(() => fs.rm(folder, { recursive: true, force: true }));
  const folders = { documents: join(folder, 'Documents'), downloads: join(folder, 'Downloads'), home: folder };
  await fs.mkdir(folders.downloads);
  await actions.register({});

  const stored = new Map<string, string>();
  const store = {
    get: (key: string) => (stored.has(key) ? JSON.parse(stored.get(key)!) : undefined),
    set: (key: string, value: unknown) => void stored.set(key, JSON.stringify(value)),
  };
  /** What the person answers, and what they then see. */
  const person = {
    savesAs: null as string | null,
    picks: folders.downloads as string | null,
    agreesToRoot: true,
    boxes: [] as string[],
    shown: [] as string[],
    opened: [] as string[],
    cannotOpen: '',
    /** How often this device was to ask Core at once. */
    waitedFor: 0,
  };
  const updates: NativeArtifactCommand[] = [];
  const readReview = async ({ kind, id }: { kind: string; id: string }) =>
    (await actions.request('GET', `/v1/commands/approval-reviews/${kind}/${id}`)).data;
  const gate = createApprovalReviewGate({
    readReview,
    person: {
      automation: () => ({ automated: false, reasons: [] }),
      showMessageBox: () => assertNoBox(),
      log,
    } as never,
    openParamsWindow: async () => false,
    signApproval: () => null,
    sessionSignal: () => new AbortController().signal,
  });

  const open = () =>
    openArtifacts(
      {
        folders,
        async showSaveDialog({ title }) {
          person.boxes.push(title);
          return person.savesAs;
        },
        async pickFolder({ title }) {
          person.boxes.push(title);
          return person.picks;
        },
        async chooseArtifactLibraryRoot({ defaultRoot }) {
          person.boxes.push('root');
          return person.agreesToRoot ? defaultRoot : null;
        },
        showItemInFolder: path => void person.shown.push(path),
        async openPath(path) {
          person.opened.push(path);
          return person.cannotOpen;
        },
        log,
        clock,
      },
      {
        store,
        device: actions,
        contextKey: () => held.context.contextId,
        sendGatedApproval: createGatedApprovalSender(gate, { clock }),
        requestPoll: () => void person.waitedFor++,
        sendToRenderer: (_channel, command) => void updates.push(command),
      },
    );
  let artifacts = open();

  const conversation = { conversationId: 'chat', userId: user.userId };
  core.conversations.create(conversation);
  let made = 0;
  const make = (files: NewVersion['files'], title = 'Report') => {
    const version = { artifactId: 'artifact', artifactVersionId: `version_${++made}` };
    const run = { runId: 'run', conversationId: 'chat' } as never;
    core.artifacts.commit(run, { ...version, title, artifactKind: 'document', files }, new Date(0).toISOString());
    return version;
  };
  const one = (content = 'text') => make([{ filePath: 'report.md', mimeType: 'text/markdown', content }]);

  type Handlers = ReturnType<typeof open>['handlers'];
  const ask = async <C extends keyof Handlers>(channel: C, ...args: unknown[]) =>
    (await askAsPage(artifacts.handlers)(channel, ...args)) as {
      success: boolean;
      code?: string;
      error?: string;
      bindingId?: string;
      // biome-ignore lint/suspicious/noExplicitAny: each request answers something else.
      value?: any;
      // biome-ignore lint/suspicious/noExplicitAny: as above.
      plan?: any;
      update?: NativeArtifactCommand;
    };

  /** Confirms a plan as the window does, with the digest of its review. */
  async function confirm(plan: { planId: string }) {
    const { review } = (await readReview({ kind: 'command_plan', id: plan.planId })) as never as {
      review: { binding: { bindingDigest: string } };
    };
    return ask('artifactNative:confirm', { ...plan, reviewDigest: review.binding.bindingDigest, autoConfirmed: true });
  }
  const poll = () => actions.poll({});
  /** Claims tasks until none is left, and waits for their ends. */
  async function work() {
    for (let outcome = await poll(); outcome.kind === 'ok' && !outcome.idle; outcome = await poll());
    const tasks = core.deviceTasks.all();
    return Promise.all(tasks.map(async ({ task }) => (await core.deviceTasks.settled(task.taskId)).task));
  }
  /** From the press of the button to its end. */
  async function act(action: string, version: object, more: object = {}) {
    const { plan } = await ask('artifactNative:prepare', { action, ...version, ...more });
    await confirm(plan);
    await work();
    return updates.findLast(one => one.commandId === plan.commandId)!;
  }
  const refused = (action: string, version: object, more: object = {}) =>
    ask('artifactNative:prepare', { action, ...version, ...more });
  return {
    ...device,
    folder,
    folders,
    person,
    store,
    updates,
    make,
    one,
    ask,
    confirm,
    poll,
    work,
    act,
    refused,
    /** The application ends and begins again. */
    restart() {
      artifacts = open();
    },
    current: () => artifacts,
  };
}

const assertNoBox = (): never => {
  throw new Error('No box was expected.');
};
