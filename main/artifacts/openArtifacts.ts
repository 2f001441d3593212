/** What the assistant made, on this computer: the window's requests, and the tasks that Core sends for them. */
import { join } from 'node:path';
import { isReviewDigest } from '../../core-contracts/approvals/approvalReviewContract.ts';
import { ARTIFACT_LIBRARY_CATEGORY_DIRS } from '../../core-contracts/artifacts/library.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { type JsonRecord, own } from '../../shared/reading/read.ts';
import type {
  NativeArtifactCommand,
  NativeArtifactConfirmation,
} from '../../window-contract/requests/artifactNative.ts';
import type { SendGatedApproval } from '../approvals/gatedApprovalSender.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import type { NativeArtifactActions } from '../device-node/nativeArtifactActions.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { createArtifactCommands } from './artifactCommands.ts';
import { type ArtifactLibraryOptions, createArtifactLibrary } from './artifactLibrary.ts';
import { safeArtifactFileName } from './artifactNames.ts';
import { type ArtifactPackagesOptions, createArtifactPackages } from './artifactPackages.ts';
import { createArtifactTasks } from './artifactTasks.ts';
import { createDeliveries } from './deliveries.ts';
import { createLandedCopies } from './landedCopies.ts';
import { createSaveDestinations, type SaveAs, type ShowSaveDialog, writeChosenFile } from './saveDestinations.ts';
import { createSavedResults } from './savedResults.ts';
import { createTaskRecords, sweepPartials } from './taskRecords.ts';

export interface ArtifactsPlatform {
  folders: { documents: string; downloads: string; home: string };
  showSaveDialog: ShowSaveDialog;
  pickFolder: ArtifactPackagesOptions['pickFolder'];
  chooseArtifactLibraryRoot: ArtifactLibraryOptions['chooseArtifactLibraryRoot'];
  showItemInFolder(path: string): void;
  /** Guarded: it opens documents, and nothing that would run. */
  openPath(path: string): Promise<string>;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

export interface ArtifactsHub {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  device: Pick<
    NativeArtifactActions,
    'request' | 'deviceNodeId' | 'attachTaskHandler' | 'attachConfirmedCommands' | 'onDeviceCredentialRejected'
  >;
  /** Of the account that is signed in; the same after a new start. */
  contextKey(): string | null;
  sendGatedApproval: SendGatedApproval;
  requestPoll(): void;
  sendToRenderer(channel: 'artifactNative:update', command: NativeArtifactCommand): void;
}

export function openArtifacts(platform: ArtifactsPlatform, hub: ArtifactsHub) {
  const { folders, showSaveDialog, pickFolder, showItemInFolder, openPath, log, clock = systemClock } = platform;
  const { store, device, contextKey, sendGatedApproval } = hub;
  const { request } = device;
  const shared = { store, clock, log, contextKey, showItemInFolder, openPath, request };

  const library = createArtifactLibrary({
    store,
    documentsDir: folders.documents,
    homeDir: folders.home,
    showOpenDialog: async options => {
      const picked = await pickFolder(options);
      return picked ? [picked] : [];
    },
    ...(platform.chooseArtifactLibraryRoot && { chooseArtifactLibraryRoot: platform.chooseArtifactLibraryRoot }),
  });
  const { displayPathOf } = library;
  const landed = createLandedCopies(shared);
  const results = createSavedResults({ ...shared, displayPathOf });
  const deliveries = createDeliveries({ request, log, deviceNodeId: () => device.deviceNodeId });
  const destinations = createSaveDestinations({
    showSaveDialog,
    displayPathOf,
    clock,
    downloadsDir: folders.downloads,
  });
  const packages = createArtifactPackages({ ask: destinations.ask, pickFolder, downloadsDir: folders.downloads });
  const commands = createArtifactCommands({
    request,
    packages,
    log,
    clock,
    requestPoll: hub.requestPoll,
    deviceNodeId: () => device.deviceNodeId,
    deliverInstruction: deliveries.deliverInstruction,
    takeChosenDestination: destinations.takeChosenDestination,
    rememberGrants: landed.rememberGrants,
    emit: command => hub.sendToRenderer('artifactNative:update', command),
  });
  const records = createTaskRecords({ store, clock });
  for (const handler of createArtifactTasks({
    ...shared,
    library,
    landed,
    results,
    records,
    commands,
    packages,
    ask: destinations.ask,
  })) {
    device.attachTaskHandler(handler);
  }
  device.attachConfirmedCommands(commands);
  device.onDeviceCredentialRejected(code => {
    commands.credentialRejected(code);
    landed.forgetGrants();
  });

  async function confirm({ autoConfirmed, reviewDigest, ...plan }: NativeArtifactConfirmation) {
    const { commandId, planId } = plan;
    if (autoConfirmed) {
      log.info(`Native artifact plan auto-confirmed (one-time device grant): ${commandId.slice(0, 64)}`);
    }
    type Sent = { update: NativeArtifactCommand } | { error: unknown };
    const transmit = async (body: JsonRecord): Promise<Sent> => {
      try {
        const { reviewDigest, nativeApproval } = body;
        if (!isReviewDigest(reviewDigest)) {
          const message = 'The content to confirm could not be read; nothing was confirmed.';
          throw new NativeArtifactError('approval_review_unavailable', message);
        }
        return { update: await commands.confirm(plan, { reviewDigest, nativeApproval }) };
      } catch (error) {
        return { error };
      }
    };
    const inspect = (sent: Sent) => {
      const error = 'error' in sent && sent.error instanceof NativeArtifactError ? sent.error : null;
      return { status: error?.status ?? 0, code: error?.code ?? null };
    };
    const outcome = await sendGatedApproval(
      { kind: 'command_plan', id: planId },
      { planId, ...(reviewDigest !== undefined && { reviewDigest }) },
      transmit,
      inspect,
    );
    if (outcome.action === 'refuse') throw new NativeArtifactError(outcome.code, outcome.message);
    if ('error' in outcome.result) throw outcome.result.error;
    return outcome.result;
  }

  const rootShown = () => {
    const { root, isDefault, confirmed } = library.libraryRootState();
    return { displayPath: displayPathOf(root), isDefault, confirmed };
  };
  const value = <Result>(work: () => Promise<Result> | Result) =>
    answered('native_artifact_failed', async () => ({ value: await work() }));

  const saveAs: SaveAs = async (fileName, read) => {
    const place = await destinations.ask(safeArtifactFileName(fileName));
    if (!place) return null;
    const { path } = await writeChosenFile(place, { ...(await read()), leaseId: 'file' });
    return displayPathOf(path);
  };

  return {
    saveAs,
    handlers: {
      'artifactNative:prepare': (_event, asked) =>
        answered('native_artifact_prepare_failed', async () => ({ plan: await commands.prepare(asked) })),
      'artifactNative:preparePackage': (_event, asked) =>
        answered('native_artifact_prepare_failed', async () => ({ plan: await commands.preparePackage(asked) })),
      'artifactNative:confirm': (_event, asked) => answered('native_artifact_confirm_failed', () => confirm(asked)),
      'artifactNative:cancel': (_event, commandId) =>
        answered('native_artifact_cancel_failed', async () => ({ update: await commands.cancel(commandId ?? '') })),
      'artifactNative:chooseSaveDestination': (_event, asked) => value(() => destinations.chooseSaveDestination(asked)),
      'artifactNative:deliveries': (_event, asked) =>
        value(() => deliveries.deliveries(asked.artifactId, asked.artifactVersionId)),
      'artifactNative:libraryRoot': () => value(rootShown),
      'artifactNative:chooseLibraryRoot': () =>
        value(async () => ((await library.chooseLibraryRoot()) ? rootShown() : null)),
      'artifactNative:savedResults': () => value(results.list),
      'artifactNative:revealSaved': (_event, id, evenIfChanged) =>
        value(() => results.reveal(id, evenIfChanged).then(() => null)),
      'artifactNative:openSaved': (_event, id) => value(() => results.open(id).then(() => null)),
    } satisfies RequestHandlers<unknown>,
    start(): void {
      const { root } = library.libraryRootState();
      const categories = Object.values(ARTIFACT_LIBRARY_CATEGORY_DIRS).map(category => join(root, category));
      void sweepPartials([...categories, folders.downloads], clock.now());
    },
    /** The person has signed out, or another one has signed in. */
    sessionEnded(): void {
      commands.forget();
      destinations.forget();
    },
    /** For previews on this computer: the bytes stay in this process. */
    localBytes: {
      persistedDeliverableBytes: landed.persistedDeliverableBytes,
      fetchSelfContainedDeliverable: deliveries.fetchSelfContainedDeliverable,
    },
  };
}

/** Requests never throw across the bridge. */
async function answered<Result extends object>(fallback: string, work: () => Promise<Result>) {
  try {
    return { success: true as const, ...(await work()) };
  } catch (error) {
    const isKnown = error instanceof NativeArtifactError;
    const code = isKnown ? error.code : fallback;
    const bindingId =
      isKnown && code === 'artifact_deliver_project_folder' ? own(error.detail ?? {}, 'bindingId') : null;
    return {
      success: false as const,
      code,
      error: messageOf(error),
      ...(typeof bindingId === 'string' && { bindingId }),
    };
  }
}
