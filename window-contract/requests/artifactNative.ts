/** What the person does on this computer with what the assistant made: save it, find it again, open it. */
import { text } from '../../shared/reading/values.ts';
import { flag, idOrNull, recordOrNone } from './arguments.ts';
import { event } from './group.ts';
import { type Refusal, request } from './request.ts';

/** `persist` saves into the library, `save_as` where the person says, `open` saves and opens. */
export type NativeArtifactAction = 'persist' | 'save_as' | 'export' | 'open' | 'reveal';

export type NativeArtifactPhase =
  'awaiting_confirmation' | 'confirmed' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'expired';

/** Something of the assistant's that lies on this computer. */
export interface SavedResult {
  id: string;
  artifactId: string;
  artifactVersionId: string;
  kind: 'library' | 'file' | 'folder' | 'zip';
  fileName: string;
  /** As the owner writes it. */
  displayPath: string;
  savedAt: number;
  /** Whether something still lies at its path. */
  isThere: boolean;
}

/** One action on its way, sent whole after every change. */
export interface NativeArtifactCommand {
  commandId: string;
  action: NativeArtifactAction | 'package';
  artifactId: string;
  artifactVersionId: string;
  phase: NativeArtifactPhase;
  failureCode?: string;
  /** What the person can do something about, where the failure has such a reason. */
  trouble?: SaveTrouble;
  taskId?: string;
  /** Files that have arrived, of all. */
  files: { done: number; total: number };
  /** Once it lies on this computer. */
  saved?: SavedResult;
}
export type SaveTrouble = 'disk_full' | 'not_writable' | 'folder_gone';

/** What the window hands back to confirm. */
export interface NativeArtifactPlan {
  commandId: string;
  planId: string;
  authorizationVersion: number | string;
  confirmationChallenge: string;
}

export interface ArtifactVersionRef {
  artifactId: string;
  artifactVersionId: string;
}
export interface NativeArtifactRequest extends ArtifactVersionRef {
  action: NativeArtifactAction;
  /** Of `chooseSaveDestination`. */
  destinationToken?: string | null;
  /** For `reveal`: the task that saved the copy. */
  savedByTaskId?: string;
}
export interface NativePackageRequest extends ArtifactVersionRef {
  format: 'folder' | 'zip';
  title: string;
}
export interface NativeArtifactConfirmation extends NativeArtifactPlan {
  /** Of the review that the card showed. */
  reviewDigest?: string;
  /** The press of the button was the confirmation. */
  autoConfirmed?: boolean;
}

export interface LibraryRoot {
  displayPath: string;
  isDefault: boolean;
  confirmed: boolean;
}

export interface ArtifactDelivery {
  category: string;
  location: 'project_folder' | 'artifacts_library';
  via: string;
  path: string;
  selfContained: boolean;
  deliveredAt: string;
}

type Answer<Result> = ({ success: true } & Result) | (Refusal & { bindingId?: string });
type Value<Result> = Answer<{ value: Result }>;
const id = text(600);

export const artifactNativeRequests = {
  'artifactNative:prepare': request<[asked: NativeArtifactRequest], Answer<{ plan: NativeArtifactPlan }>>()(
    recordOrNone,
  ),
  'artifactNative:preparePackage': request<[asked: NativePackageRequest], Answer<{ plan: NativeArtifactPlan }>>()(
    recordOrNone,
  ),
  'artifactNative:confirm': request<[asked: NativeArtifactConfirmation], Answer<{ update: NativeArtifactCommand }>>()(
    recordOrNone,
  ),
  'artifactNative:cancel': request<[commandId: string], Answer<{ update: NativeArtifactCommand | null }>>()(idOrNull),

  /** Opens the system's box. Null when the person closed it. */
  'artifactNative:chooseSaveDestination': request<
    [asked: { fileName: string }],
    Value<{ token: string; displayPath: string } | null>
  >()(recordOrNone),
  'artifactNative:deliveries': request<[asked: ArtifactVersionRef], Value<ArtifactDelivery[]>>()(recordOrNone),
  'artifactNative:libraryRoot': request<[], Value<LibraryRoot>>()(),
  'artifactNative:chooseLibraryRoot': request<[], Value<LibraryRoot | null>>()(),

  /** What this account has saved on this computer, the newest first. */
  'artifactNative:savedResults': request<[], Value<SavedResult[]>>()(),
  /** Shows it in its folder. Refuses a file that was changed since, unless `evenIfChanged`. */
  'artifactNative:revealSaved': request<[id: string, evenIfChanged?: boolean], Value<null>>()(id, flag),
  'artifactNative:openSaved': request<[id: string], Value<null>>()(id),
};

export const artifactNativeEvents = {
  'artifactNative:update': event<NativeArtifactCommand>(),
};
