/**
 * The typed actions of the Command Bus, as they are asked for and as Core plans them. The members that all of them share
 * are Core's own, so an action refuses only what belongs to another one.
 */
import { asSentWithout } from '../../shared/reading/pinned.ts';
import {
  isRecord,
  type JsonRecord,
  type Read,
  type Reader,
  type Report,
  record,
  rules,
  variants,
} from '../../shared/reading/read.ts';
import { any, int, is, oneOf, text } from '../../shared/reading/values.ts';
import { identifier } from '../artifacts/forms.ts';
import { workspaceCheckpointId, workspaceProjectId } from './projectWorkspace.ts';

/** What a device may need besides its capability, in the order in which it is compared. */
const DEVICE_PROOF_FACTS = [
  'fileId',
  'fileVersionId',
  'changesetId',
  'artifactDeliveryGrantId',
  'sshTargetId',
  'terminalSessionId',
  'terminalGeneration',
  'terminalFence',
  'terminalInput',
  'terminalRows',
  'terminalColumns',
  'terminalSignal',
] as const;

const device = { capability: text() };
const OWN_MEMBERS = {
  'dependencies.install': {},
  'script.run': { script: any },
  'preview.start': {
    projectId: workspaceProjectId,
    checkpointId: workspaceCheckpointId,
    api: oneOf(['none', 'express']),
  },
  'preview.status': {},
  'preview.restart': {},
  'preview.stop': {},
  'project.package': {},
  'changeset.review': { decision: oneOf(['approve', 'reject']), summaryCode: identifier },
  'changeset.repair': { summaryCode: identifier },
  'changeset.commit': {},
  'project.archive': {},
  'changeset.cancel': {},
  'preview.revoke': {},
  'media.video.cancel': {},
  'device.execute': device,
} as const satisfies Record<string, Record<string, Reader<unknown>>>;
export type CommandBusAction = keyof typeof OWN_MEMBERS;
export const COMMAND_BUS_ACTIONS = Object.freeze(Object.keys(OWN_MEMBERS) as CommandBusAction[]);

/** Members that only these actions have. Others, such as ids of a project, also prove what an action is aimed at. */
const KEPT_FOR: Readonly<Record<string, readonly CommandBusAction[]>> = {
  script: ['script.run'],
  decision: ['changeset.review'],
  summaryCode: ['changeset.review', 'changeset.repair'],
  ...Object.fromEntries(['capability', ...DEVICE_PROOF_FACTS.slice(3)].map(key => [key, ['device.execute'] as const])),
};
const foreignTo = (action: CommandBusAction) => Object.keys(KEPT_FOR).filter(key => !KEPT_FOR[key]!.includes(action));

/** A terminal or SSH operation carries exactly the facts that it needs; a key that is there counts, whatever it holds. */
export function validateTerminalDeviceProof(proof: JsonRecord, report: Report): void {
  const { capability } = proof;
  const name = typeof capability === 'string' ? capability : '';
  if (!name.startsWith('terminal.') && !name.startsWith('ssh.')) return;
  const expected = new Set<string>();
  if (name === 'ssh.session.open') expected.add('sshTargetId');
  if (!name.endsWith('session.open')) {
    for (const fact of ['terminalSessionId', 'terminalGeneration', 'terminalFence']) expected.add(fact);
  }
  if (name.endsWith('stdin.write')) expected.add('terminalInput');
  if (name.endsWith('resize')) expected.add('terminalRows').add('terminalColumns');
  if (name.endsWith('signal')) expected.add('terminalSignal');
  if (DEVICE_PROOF_FACTS.some(fact => Object.hasOwn(proof, fact) !== expected.has(fact))) {
    report('Terminal device operation facts are inconsistent.');
  }
}

type Members<A extends CommandBusAction> = { [K in keyof (typeof OWN_MEMBERS)[A]]: Read<(typeof OWN_MEMBERS)[A][K]> };
type Requests = { [A in CommandBusAction]: Reader<{ action: A } & Members<A>> };
type Operations = { [A in CommandBusAction]: Reader<{ ordinal: number; action: A; args: JsonRecord }> };

const forEachAction = (make: (action: CommandBusAction) => Reader<unknown>) =>
  Object.fromEntries(COMMAND_BUS_ACTIONS.map(action => [action, make(action)]));

const isDevice = (action: CommandBusAction) => action === 'device.execute';

/** The wish to run one action. */
export const CommandBusActionOperationRequestV1 = variants(
  'action',
  forEachAction(action => {
    const request = asSentWithout(record({ action: is(action), ...OWN_MEMBERS[action] }), foreignTo(action));
    return isDevice(action) ? rules(request, (value, report) => validateTerminalDeviceProof(value, report)) : request;
  }) as Requests,
);
export type CommandBusActionOperationRequestV1 = Read<typeof CommandBusActionOperationRequestV1>;

/** The same action as one operation of Core's plan. */
export const CommandBusActionPlanOperationV1 = variants(
  'action',
  forEachAction(action => {
    const args = asSentWithout(record(isDevice(action) ? device : {}), foreignTo(action));
    const operation = asSentWithout(record({ ordinal: int(1), action: is(action), args }), foreignTo(action));
    return isDevice(action)
      ? rules(operation, (value, report) => {
          if (isRecord(value.args)) validateTerminalDeviceProof(value.args, report);
        })
      : operation;
  }) as Operations,
);
export type CommandBusActionPlanOperationV1 = Read<typeof CommandBusActionPlanOperationV1>;
