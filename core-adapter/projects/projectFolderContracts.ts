/** What Core says of folders that a project needs on this computer. Also for the pages. */
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { FOLDER_AUTO_CREATE_LOCATION } from '../../core-contracts/projects/projectFolders.ts';
import { workspaceProjectId } from '../../core-contracts/runner/forms.ts';
import { exact, isRecord, nullable, orNull, own, type Read, readable, record } from '../../shared/reading/read.ts';
import { byteLength, is, like, text } from '../../shared/reading/values.ts';

export const FOLDER_AUTO_CREATE_LIMITS = {
  /** The last number behind a taken name. */
  nameAttempts: 999,
  pending: 50,
  /** In code points. */
  slug: 80,
  name: 200,
} as const;
/** Below the person's documents. */
export const PROJECT_FOLDER_DEFAULT_DIR = 'VeskBrell Projects';
export const FOLDER_AUTO_CREATE_SOFT_ASK_KEY = 'folderAutoCreate';
export const FOLDER_AUTO_CREATE_UNAVAILABLE_KEY = 'folderAutoCreateUnavailable';
/** The run asked for a folder of the person's own. */
export const BIND_FOLDER_KEY = 'bindFolder';

/** With a number behind it, it still fits on a disk. */
const MAX_BYTES = 240;
const UNSAFE = /[\p{Cc}\p{Cf}\p{Cs}/\\:*?"<>|]/gu;

/** One plain folder name, whatever the project is called. */
export function projectFolderSlug(name: unknown): string {
  const clean = (typeof name === 'string' ? name : '')
    .normalize('NFC')
    .replace(UNSAFE, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[. ]+/, '');
  let slug = [...clean].slice(0, FOLDER_AUTO_CREATE_LIMITS.slug).join('');
  while (byteLength(slug) > MAX_BYTES) slug = [...slug].slice(0, -1).join('');
  slug = slug.trim();
  return slug === '' ? 'project' : slug;
}

const projectName = orNull(text(FOLDER_AUTO_CREATE_LIMITS.name));
const named = (value: unknown) => (projectName(value)?.trim() ? (value as string) : undefined);
/** Made clean before it names anything. */
const slug = text(2 * FOLDER_AUTO_CREATE_LIMITS.slug);

const runId = like(ID_FORMS.runId);

const softAsk = exact({
  kind: is('folder_auto_create'),
  projectId: workspaceProjectId,
  name: named,
  slug,
  location: is(FOLDER_AUTO_CREATE_LOCATION),
  blocking: is(false),
  resumeRunId: runId,
});
/** At the end of a run: its project gets a folder here, and the person may choose another one. */
export function readProjectFolderSoftAsk(value: unknown) {
  const ask = softAsk(value);
  if (!ask) return null;
  const { projectId, name, slug, resumeRunId } = ask;
  return { projectId, name, slug, resumeRunId };
}

const unavailable = exact({
  kind: is('folder_auto_create_unavailable'),
  reason: is('desktop_update_required'),
  location: is('cloud_conversation'),
  action: is('update_desktop'),
  blocking: is(false),
});
/** The work stayed in the cloud because a desktop of the account is too old. */
export const readFolderAutoCreateUnavailable = (value: unknown): { action: 'update_desktop' } | null =>
  unavailable(value) ? { action: 'update_desktop' } : null;

/** The payload of the newest success, when it says anything of folders. */
export function projectFolderFactsOf(events: unknown): Record<string, unknown> | null {
  const success = (Array.isArray(events) ? events : []).findLast(
    one => isRecord(one) && (own(one, 'type') ?? own(one, 'eventType')) === 'run_succeeded',
  );
  const payload = isRecord(success) ? own(success, 'payload') : null;
  const keys = [FOLDER_AUTO_CREATE_SOFT_ASK_KEY, FOLDER_AUTO_CREATE_UNAVAILABLE_KEY, BIND_FOLDER_KEY];
  return isRecord(payload) && keys.some(key => Object.hasOwn(payload, key)) ? payload : null;
}

const pending = record({
  projectId: workspaceProjectId,
  location: is(FOLDER_AUTO_CREATE_LOCATION),
  conversationId: like(ID_FORMS.conversationId),
  name: named,
  slug,
  resumeRunId: nullable(runId),
});
const pendingItems = readable(pending, { look: FOLDER_AUTO_CREATE_LIMITS.pending });
export type FolderAutoCreatePending = Omit<Read<typeof pending>, 'location'>;

export function readFolderAutoCreatePendingList(value: unknown): FolderAutoCreatePending[] | null {
  const items = isRecord(value) && own(value, 'ok') === true ? pendingItems(own(value, 'items')) : undefined;
  return items?.map(({ location: _, ...item }) => item) ?? null;
}
