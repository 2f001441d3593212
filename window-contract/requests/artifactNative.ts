/** What the person does on this computer with what the assistant made: save it, find it again, open it. */
import { either, ifReads, nullable, optional, or, type Read, record } from '../../shared/reading/read.ts';
import { bool, count, oneOf, text } from '../../shared/reading/values.ts';
import { flag, idOrNull } from './arguments.ts';
import { event } from './group.ts';
import { plainRequest, type Refusal, refusal, refusedWith, request } from './request.ts';

/** `persist` saves into the library, `save_as` where the person says, `open` saves and opens. */
const NATIVE_ARTIFACT_ACTIONS = ['persist', 'save_as', 'export', 'open', 'reveal'] as const;
export type NativeArtifactAction = (typeof NATIVE_ARTIFACT_ACTIONS)[number];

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
  /** Of a folder: some of its files have not arrived. */
  isPart?: true;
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
export type SaveTrouble = 'disk_full' | 'not_writable' | 'file_in_use' | 'folder_gone';

/** What the window hands back to confirm. */
export interface NativeArtifactPlan {
  commandId: string;
  planId: string;
  authorizationVersion: number | string;
  confirmationChallenge: string;
}

const version = { artifactId: text(512), artifactVersionId: text(512) };
const versionRef = record(version);
export type ArtifactVersionRef = Read<typeof versionRef>;
const artifactRequest = record({
  ...version,
  action: oneOf(NATIVE_ARTIFACT_ACTIONS),
  /** Of `chooseSaveDestination`. What is no text is a token that nobody was given, and not none at all. */
  destinationToken: optional(nullable(or(text(undefined, 0), 'unknown'))),
  /** For `reveal`: the task that saved the copy. */
  savedByTaskId: ifReads(text(512)),
});
export type NativeArtifactRequest = Read<typeof artifactRequest>;
const packageRequest = record({
  ...version,
  format: or(oneOf(['folder', 'zip']), 'folder' as const),
  title: or(text(), ''),
});
export type NativePackageRequest = Read<typeof packageRequest>;
/** A signature is none of it: only a box of this computer gives one. */
const confirmation = record({
  commandId: or(text(), ''),
  planId: or(text(), ''),
  authorizationVersion: either(count, text(512)),
  confirmationChallenge: text(512),
  /** Of the review that the card showed. */
  reviewDigest: optional(or(text(), '')),
  /** The press of the button was the confirmation. */
  autoConfirmed: ifReads(bool),
});
export type NativeArtifactConfirmation = Read<typeof confirmation>;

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
const invalid = (error: string) => refusal('native_artifact_request_invalid', error);
const noVersion = invalid('Artifact reference is invalid.');

export const artifactNativeRequests = {
  'artifactNative:prepare': refusedWith(
    invalid('The action is invalid.'),
    plainRequest<Answer<{ plan: NativeArtifactPlan }>>()(artifactRequest),
  ),
  'artifactNative:preparePackage': refusedWith(
    noVersion,
    plainRequest<Answer<{ plan: NativeArtifactPlan }>>()(packageRequest),
  ),
  'artifactNative:confirm': refusedWith(
    refusal('native_artifact_command_unknown', 'This action is no longer awaiting confirmation.'),
    plainRequest<Answer<{ update: NativeArtifactCommand }>>()(confirmation),
  ),
  'artifactNative:cancel': request<[commandId: string], Answer<{ update: NativeArtifactCommand | null }>>()(idOrNull),

  /** Opens the system's box. Null when the person closed it. */
  'artifactNative:chooseSaveDestination': request<
    [asked: { fileName: string }],
    Value<{ token: string; displayPath: string } | null>
  >()(or(record({ fileName: or(text(), '') }), { fileName: '' })),
  'artifactNative:deliveries': refusedWith(noVersion, plainRequest<Value<ArtifactDelivery[]>>()(versionRef)),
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
