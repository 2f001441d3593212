/** What becomes of a version on the person's computer: where it lands there, and the files that are granted for it. */
import { createHash } from 'node:crypto';
import { CARD_ONLY_POLICY } from '../../../core-contracts/approvals/values.ts';
import { artifactGatewayRoutes } from '../../../core-contracts/artifacts/routes.ts';
import { ASSISTANT_DOCUMENT_SPEC_FILE_PATH } from '../../../core-contracts/run-step-facts/document.ts';
import type { Clock } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Approvals } from '../chat/approvals.ts';
import type { Artifacts } from '../chat/artifacts.ts';
import type { openCommands } from '../commands/commands.ts';
import type { Core } from '../core.ts';
import type { Devices } from '../device-node/devices.ts';
import type { DeviceTasks } from '../device-node/deviceTasks.ts';
import { type Account, type AskedByUser, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import { landingPlace, projectFolderOf } from './landingPlace.ts';

interface NativeCommand {
  commandId: string;
  userId: string;
  deviceId: string;
  artifactId: string;
  artifactVersionId: string;
  action: string;
  lifecycle: 'awaiting_confirmation' | 'confirmed' | 'cancelled';
  /** For each task its arguments. */
  work: JsonRecord[];
  taskIds: string[];
}
interface Grant {
  grantId: string;
  token: string;
  userId: string;
  artifactId: string;
  artifactVersionId: string;
  filePath: string;
  expiresAt: number;
}

const GRANT_MS = 3_600_000;
const LABELS: Readonly<Record<string, { en: string; zh: string }>> = {
  persist: { en: 'Save it on this computer', zh: '保存到这台电脑' },
  open: { en: 'Open it on this computer', zh: '在这台电脑上打开' },
  reveal: { en: 'Show the saved file', zh: '显示已保存的文件' },
};
/** Its description lies beside a document, which does not load it. */
const isWhole = (files: readonly { filePath: string }[]) =>
  files.every(({ filePath }, at) => at === 0 || filePath === ASSISTANT_DOCUMENT_SPEC_FILE_PATH);
const SAVE_LABEL = { en: 'Save it as a file', zh: '另存为文件' };

export function openNativeActions(of: {
  records: Records;
  clock: Clock;
  artifacts: Artifacts;
  approvals: Approvals;
  devices: Devices;
  deviceTasks: DeviceTasks;
  commands: ReturnType<typeof openCommands>;
}) {
  const { records, clock, artifacts, approvals, devices, deviceTasks } = of;
  const commands = records.listed<NativeCommand>('native-artifact-commands');
  const grants = records.listed<Grant>('artifact-grants');

  of.commands.join({
    hydrate(commandId, { userId }) {
      const command = commands.get(commandId);
      if (command?.userId !== userId) return null;
      const actionReceipts = command.taskIds.map(taskId => {
        const task = deviceTasks.get(taskId)!.task;
        const ended = { completed: 'succeeded', failed: 'failed' } as Record<string, string>;
        return { lifecycle: ended[task.lifecycle] ?? 'running', failureCode: task.failureCode, result: { taskId } };
      });
      const { lifecycle } = command;
      return { command: { commandId, lifecycle }, plan: null, receipt: null, actionReceipts, events: [] };
    },
    confirmed(commandId) {
      const command = commands.get(commandId)!;
      if (command.lifecycle !== 'awaiting_confirmation') return;
      const { deviceId, action } = command;
      const taskIds = command.work.map(
        args => deviceTasks.handOut({ deviceId, capability: `artifact.native.${action}`, arguments: args }).taskId,
      );
      commands.put(commandId, { ...command, lifecycle: 'confirmed', taskIds });
    },
    cancelled(commandId) {
      const command = commands.get(commandId)!;
      if (command.lifecycle === 'awaiting_confirmation')
        commands.put(commandId, { ...command, lifecycle: 'cancelled' });
    },
  });

  return {
    /** Where this account's devices have saved a version in their libraries. */
    deliveries: (artifactVersionId: string, { userId }: Account) =>
      commands.all().flatMap(one =>
        one.userId === userId && one.artifactVersionId === artifactVersionId
          ? one.taskIds.flatMap(taskId => {
              const { evidence } = deviceTasks.get(taskId)!;
              const path = isRecord(evidence) ? evidence['displayPath'] : null;
              return typeof path === 'string' ? [{ path, category: 'document', via: 'desktop' }] : [];
            })
          : [],
      ),

    plan({ account, body, values }: AskedByUser & { values: { artifactId: string; artifactVersionId: string } }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      const device = devices.ofNode(body['deviceNodeId'], account.userId);
      if (!version) return notFound('artifact');
      if (!device) return refuse(409, 'device_node_unknown', 'This device is not registered.');
      const action = String(body['action']);
      const isPackage = isRecord(body['package']);
      const { fileName, categoryDir } = landingPlace(version);
      const chosen = action === 'reveal' ? [] : isPackage ? version.files : version.files.slice(0, 1);
      const granted = chosen.map(file => {
        const grant: Grant = {
          ...values,
          userId: account.userId,
          filePath: file.filePath,
          expiresAt: clock.now() + GRANT_MS,
          grantId: hex('delivery_grant'),
          token: createHash('sha256').update(hex('token')).digest('base64url'),
        };
        grants.put(grant.grantId, grant);
        const { grantId, token } = grant;
        return {
          grantId,
          contentDigest: file.contentHash,
          byteLength: file.byteLength,
          expiresAt: iso(grant.expiresAt),
          deliveryUrl: artifactGatewayRoutes.grantedContent.path({ deliveryGrantId: grantId, deliveryToken: token }),
          ...(isPackage
            ? { fileName: file.filePath.split('/').at(-1), relativePath: file.filePath }
            : { fileName, destination: { categoryDir, fileName }, selfContained: isWhole(version.files) }),
        };
      });
      const review = approvals.ask({
        action: `artifact.native.${action}`,
        actionLabel: LABELS[action] ?? SAVE_LABEL,
        object: version.version.title,
        fullParams: { action, files: granted.map(one => one.fileName) },
        policyVersion: `p1${CARD_ONLY_POLICY}`,
      });
      const commandId = hex('command');
      const work =
        action === 'reveal' ? [{ taskId: body['savedByTaskId'] }] : granted.map(({ grantId }) => ({ grantId }));
      commands.put(commandId, {
        commandId,
        userId: account.userId,
        deviceId: device.deviceId,
        ...values,
        action,
        work,
        lifecycle: 'awaiting_confirmation',
        taskIds: [],
      });
      const plan = { planId: review.id, authorizationVersion: 1, confirmationChallenge: hex('challenge') };
      return ok({ commandId, plan, grants: granted });
    },

    content(grantId: string, token: string, { userId }: Account) {
      const grant = grants.get(grantId);
      if (grant?.token !== token || grant.userId !== userId) return notFound('grant');
      if (grant.expiresAt <= clock.now()) return refuse(410, 'delivery_grant_expired', 'The grant has ended.');
      const version = artifacts.whole(grant.artifactId, grant.artifactVersionId, userId);
      const bytes = version && artifacts.fileOf(version, grant.filePath);
      const type = version?.files.find(file => file.filePath === grant.filePath)?.mimeType;
      return bytes && type ? new Reply(200, bytes, { 'content-type': type }) : notFound('file');
    },
  };
}

export function nativeActionHandlers(core: Core) {
  const { accounts, artifacts, nativeActions } = core;
  return serve(artifactGatewayRoutes, accounts.signedIn, {
    nativeActions: nativeActions.plan,
    grantedContent: ({ values, account }) =>
      nativeActions.content(values.deliveryGrantId, values.deliveryToken, account),
    deliveries({ values, account }) {
      const { artifactVersionId } = values;
      const deliveries = nativeActions.deliveries(artifactVersionId, account).map(one => ({
        ...one,
        type: 'artifact.delivered',
        artifactVersionId,
        location: 'artifacts_library',
        selfContained: true,
        deliveredAt: '',
      }));
      return ok({ deliveries });
    },
    deliver({ values, account, body }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      if (!version) return notFound('artifact');
      const { category, categoryDir, fileName } = landingPlace(version);
      const destination = {
        rootKind: 'artifacts_library',
        category,
        categoryDir,
        fileName,
        onNameTaken: 'rename_file',
      };
      const deliverable = { artifactVersionId: values.artifactVersionId, title: version.version.title };
      const { deviceNodeId } = body;
      const folder = projectFolderOf(core, version, account.userId);
      if (folder) {
        const { bindingId } = folder.binding;
        return ok({ instruction: { location: 'project_folder', bindingId, deliverable } });
      }
      return ok({ instruction: { location: 'artifacts_library', deliverable, deviceNodeId, destination } });
    },
    deliverable({ values, account }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      const [page] = version?.contents ?? [];
      if (page === undefined || version?.files[0]?.mimeType.startsWith('text/html') !== true) {
        return notFound('deliverable');
      }
      const digest = createHash('sha256').update(page).digest('base64');
      return new Reply(200, Buffer.from(page), {
        'content-type': 'text/html',
        'content-digest': `sha-256=:${digest}:`,
      });
    },
  });
}
