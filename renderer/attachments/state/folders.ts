/** Takes along what fits of a folder, with a list that says what of it is there and what is not. */
import type { AssistantAttachmentLimits } from '../../../core-adapter/attachments/attachmentLimits.ts';
import { preflightAssistantAttachment } from '../../../core-adapter/attachments/attachmentPreflight.ts';
import type { FolderManifest, PastedItem, ShownFolder } from '../../../window-contract/requests/attachments.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { isStrictLocal } from './localDocuments.ts';
import { chosenFiles } from './stores.ts';

const FILES_AT_MOST = 20;
/** Codes of places that are never read; the person needs no more than that. */
const SENSITIVE =
  /^(?:credential_store|keychain|browser_profile|mail_profile|system_location|app_data|credential_file|contains_sensitive_location)$/;

const troubleOf = ({ code = 'folder_unreadable' }: Refusal) => ({ code: SENSITIVE.test(code) ? 'sensitive' : code });
/** Neither is anything to explain. */
const wasCancelled = ({ code }: Refusal) => code === 'cancelled';

/** Names in one folder may stand in another one as well. */
function namesOf(paths: readonly string[]): Map<string, string> {
  const given = new Set<string>();
  return new Map(
    paths.map(path => {
      const short = path.split('/').at(-1)!;
      const name = given.has(short) ? path.replaceAll('/', '_') : short;
      given.add(name);
      return [path, name];
    }),
  );
}

function listOf({ folderName, entries, skipped, truncated }: FolderManifest, names: ReadonlyMap<string, string>): File {
  const left = entries.filter(({ relativePath }) => !names.has(relativePath));
  const lines = [
    `# ${folderName}`,
    '',
    '## Attached',
    ...Array.from(names, ([path, name]) => (path.endsWith(name) ? `- ${path}` : `- ${path} (as ${name})`)),
    ...(left.length > 0
      ? ['', '## Not attached', ...left.map(one => `- ${one.relativePath} (${one.size} bytes)`)]
      : []),
    ...(skipped.length > 0
      ? ['', '## Not looked at', ...skipped.map(({ relativePath, reason }) => `- ${relativePath} (${reason})`)]
      : []),
    ...(truncated ? ['', 'There is more in this folder than is listed here.'] : []),
  ];
  return new File([`${lines.join('\n')}\n`], `${folderName} (list).md`, { type: 'text/markdown' });
}

const fits = (limits: AssistantAttachmentLimits) => (entry: FolderManifest['entries'][number]) => {
  const found = preflightAssistantAttachment({ name: entry.relativePath, mimeType: '', size: entry.size }, limits);
  return found.ok && found.sizeClass !== 'video';
};

export async function addShownFolder(chat: string, { name, path }: Pick<ShownFolder, 'name' | 'path'>): Promise<void> {
  const [manifest, limits] = await Promise.all([
    ask(api.attachment.folderManifest(path)),
    ask(api.attachment.limits()),
  ]);
  if (isRefusal(manifest)) return chosenFiles.addFolder(chat, { name, trouble: troubleOf(manifest) });
  const { entries, deviceProject } = manifest;
  if (deviceProject) return chosenFiles.addFolder(chat, { name, place: { path, entryCount: entries.length } });
  if (isStrictLocal(chat)) {
    return chosenFiles.addFolder(chat, { name, trouble: { code: 'device_local_format_unsupported' } });
  }
  if (isRefusal(limits)) return chosenFiles.addFolder(chat, { name, trouble: troubleOf(limits) });
  const { classes, perMessage } = limits.limits;
  const room = Math.min(FILES_AT_MOST, perMessage.maxFiles - chosenFiles.count(chat) - 1);
  const wanted = entries.filter(fits(limits.limits)).slice(0, Math.max(0, room));
  const maxFileBytes = Math.max(...Object.values(classes).map(({ maxBytes }) => maxBytes));
  const relativePaths = wanted.map(({ relativePath }) => relativePath);
  const answer = await ask(api.attachment.folderFiles({ folder: path, relativePaths, maxFileBytes }));
  if (isRefusal(answer)) return chosenFiles.addFolder(chat, { name, trouble: troubleOf(answer) });
  if (answer.files.length === 0) return chosenFiles.addFolder(chat, { name, trouble: { code: 'folder_empty' } });
  const names = namesOf(answer.files.map(({ relativePath }) => relativePath));
  const files = answer.files.map(
    ({ relativePath, bytes }) => new File([bytes as Uint8Array<ArrayBuffer>], names.get(relativePath)!),
  );
  const folder = { id: crypto.randomUUID(), name, of: entries.length };
  await chosenFiles.add(chat, [listOf(manifest, names), ...files], folder);
}

export async function chooseFolder(chat: string): Promise<void> {
  const answer = await ask(api.attachment.chooseFolder());
  if (!isRefusal(answer)) return addShownFolder(chat, answer);
  if (!wasCancelled(answer)) chosenFiles.addFolder(chat, { name: '…', trouble: troubleOf(answer) });
}

export async function addDroppedFolder(chat: string, folder: File): Promise<void> {
  const answer = await ask(api.attachment.droppedFolder(folder));
  if (!isRefusal(answer)) return addShownFolder(chat, answer);
  if (!wasCancelled(answer)) chosenFiles.addFolder(chat, { name: folder.name, trouble: troubleOf(answer) });
}

const fileOf = ({ name, mimeType, bytes }: Extract<PastedItem, { kind: 'file' }>) =>
  bytes ? [new File([bytes as Uint8Array<ArrayBuffer>], name, { type: mimeType })] : [];

/** False when the clipboard names no file that can come along: then its text is what was meant. */
export async function addPastedPaths(chat: string): Promise<boolean> {
  const answer = await ask(api.attachment.pastedPaths({ maxBytes: Number.MAX_SAFE_INTEGER }));
  if (isRefusal(answer) || answer.items.length === 0) return false;
  const files = answer.items.flatMap(item => (item.kind === 'file' ? fileOf(item) : []));
  await chosenFiles.add(chat, files);
  for (const item of answer.items) {
    if (item.kind === 'folder') await addShownFolder(chat, item);
    else if (item.tooLarge) {
      chosenFiles.addFolder(chat, { name: item.name, trouble: { code: 'too_large', maximum: 32 * 1024 * 1024 } });
    }
  }
  for (const { name, code } of answer.refused) chosenFiles.addFolder(chat, { name, trouble: { code } });
  return true;
}
