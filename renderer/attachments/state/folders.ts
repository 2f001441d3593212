/** Takes along what fits of a folder, with a list that says what of it is there and what is not. */
import type { AssistantAttachmentLimits } from '../../../core-adapter/attachments/attachmentLimits.ts';
import { preflightAssistantAttachment } from '../../../core-adapter/attachments/attachmentPreflight.ts';
import type {
  FolderFilesAnswer,
  FolderManifest,
  PastedItem,
  ShownFolder,
} from '../../../window-contract/requests/attachments.ts';
import { outbox } from '../../chat/state/stores.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import type { FileTrouble } from './chosenFiles.ts';
import { contentsOf, holdContents, type LeftOutFile } from './folderContents.ts';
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

interface Listed {
  manifest: FolderManifest;
  /** How each of the files that go along is called in the message. */
  names: ReadonlyMap<string, string>;
  left: readonly LeftOutFile[];
}

function listOf({ manifest: { folderName, truncated }, names, left }: Listed): File {
  const lines = [
    `# ${folderName}`,
    '',
    '## Attached',
    ...Array.from(names, ([path, name]) => (path.endsWith(name) ? `- ${path}` : `- ${path} (as ${name})`)),
    ...(left.length > 0
      ? ['', '## Not attached', ...left.map(({ path, trouble }) => `- ${path} (${trouble.code})`)]
      : []),
    ...(truncated ? ['', 'There is more in this folder than is listed here.'] : []),
  ];
  return new File([`${lines.join('\n')}\n`], `${folderName} (list).md`, { type: 'text/markdown' });
}

type Entry = FolderManifest['entries'][number];

/** Why it can't go along, as far as its name and size tell. What has no ending has to be looked into. */
function troubleIn({ relativePath: name, size }: Entry, limits: AssistantAttachmentLimits): FileTrouble | null {
  const found = preflightAssistantAttachment({ name, mimeType: '', size }, limits);
  if (found.ok) return found.sizeClass === 'video' ? { code: 'unsupported_type' } : null;
  if (found.code === 'unsupported_type' && !/\.[^/]*$/.test(name)) return null;
  return { code: found.code, ...(found.code === 'too_large' && { maximum: found.maxBytes }) };
}

const REFUSED = {
  invalid: { code: 'folder_changed' },
  unreadable: { code: 'folder_changed' },
  too_large: { code: 'folder_changed' },
  over_total: { code: 'total_too_large', maximum: 20 * 1024 * 1024 },
} satisfies Record<FolderFilesAnswer['refused'][number]['reason'], FileTrouble>;

async function addShownFolder(bag: string, { name, path }: Pick<ShownFolder, 'name' | 'path'>): Promise<void> {
  const refuse = (trouble: FileTrouble) => chosenFiles.addFolder(bag, { name, trouble });
  const [manifest, limits] = await Promise.all([
    ask(api.attachment.folderManifest(path)),
    ask(api.attachment.limits()),
  ]);
  if (isRefusal(manifest)) return refuse(troubleOf(manifest));
  const { entries, skipped, truncated, deviceProject } = manifest;
  if (deviceProject) return chosenFiles.addFolder(bag, { name, place: { path, entryCount: entries.length } });
  if (isStrictLocal(outbox.holderOf(bag)?.conversationId ?? NEW_CHAT))
    return refuse({ code: 'device_local_format_unsupported' });
  if (isRefusal(limits)) return refuse(troubleOf(limits));
  const { classes, perMessage } = limits.limits;
  // Added once more, it comes as it is now.
  const before = chosenFiles.allWith(bag).find(({ folder }) => folder && contentsOf(folder.id)?.path === path);
  if (before) chosenFiles.remove(before.folder!.id);
  // The list of them takes a place, too.
  const room = Math.min(FILES_AT_MOST, perMessage.maxFiles - chosenFiles.countWith(bag) - 1);
  if (room <= 0) return refuse({ code: 'too_many', maximum: perMessage.maxFiles });
  const beyond =
    room === FILES_AT_MOST ? { code: 'folder_too_many' } : { code: 'too_many', maximum: perMessage.maxFiles };
  const looked = entries.map(entry => ({ path: entry.relativePath, trouble: troubleIn(entry, limits.limits) }));
  const fitting = looked.filter(({ trouble }) => trouble === null).map(one => one.path);
  const relativePaths = fitting.slice(0, room);
  const maxFileBytes = Math.max(...Object.values(classes).map(({ maxBytes }) => maxBytes));
  const answer = await ask(api.attachment.folderFiles({ folder: path, relativePaths, maxFileBytes }));
  if (isRefusal(answer)) return refuse(troubleOf(answer));
  const names = namesOf(answer.files.map(({ relativePath }) => relativePath));
  const files = new Map(
    answer.files.map(({ relativePath, bytes }) => [
      new File([bytes as Uint8Array<ArrayBuffer>], names.get(relativePath)!),
      relativePath,
    ]),
  );
  if (files.size === 0) return refuse({ code: 'folder_empty' });
  const folder = { id: crypto.randomUUID(), name, of: entries.length };
  await chosenFiles.add(bag, [...files.keys()], {
    folder,
    list(unfit) {
      const left: LeftOutFile[] = [
        ...looked.flatMap(({ path, trouble }) => (trouble ? { path, trouble } : [])),
        ...Array.from(unfit, ([file, trouble]) => ({ path: files.get(file)!, trouble })),
        ...answer.refused.map(({ relativePath, reason }) => ({ path: relativePath, trouble: REFUSED[reason] })),
        ...fitting.slice(room).map(path => ({ path, trouble: beyond })),
        ...skipped.map(({ relativePath, reason }) => ({ path: relativePath, trouble: { code: reason } })),
      ];
      for (const file of unfit.keys()) names.delete(files.get(file)!);
      holdContents(folder.id, { path, left, isCut: truncated });
      return listOf({ manifest, names, left });
    },
  });
}

export async function chooseFolder(field: () => string): Promise<void> {
  const answer = await ask(api.attachment.chooseFolder());
  const bag = field();
  if (!isRefusal(answer)) return chosenFiles.during(bag, () => addShownFolder(bag, answer));
  if (!wasCancelled(answer)) chosenFiles.addFolder(bag, { name: '…', trouble: troubleOf(answer) });
}

export async function addDroppedFolder(bag: string, folder: File): Promise<void> {
  const answer = await ask(api.attachment.droppedFolder(folder));
  if (!isRefusal(answer)) return addShownFolder(bag, answer);
  if (!wasCancelled(answer)) chosenFiles.addFolder(bag, { name: folder.name, trouble: troubleOf(answer) });
}

const fileOf = ({ name, mimeType, bytes, path, shown }: Extract<PastedItem, { kind: 'file' }>) =>
  bytes ? [[new File([bytes as Uint8Array<ArrayBuffer>], name, { type: mimeType }), { path, shown }] as const] : [];

/** False when the clipboard names no file that can come along: then its text is what was meant. */
export async function addPastedPaths(bag: string): Promise<boolean> {
  const answer = await ask(api.attachment.pastedPaths({ maxBytes: Number.MAX_SAFE_INTEGER }));
  if (isRefusal(answer) || answer.items.length === 0) return false;
  const files = new Map(answer.items.flatMap(item => (item.kind === 'file' ? fileOf(item) : [])));
  await chosenFiles.add(bag, [...files.keys()], undefined, files);
  for (const item of answer.items) {
    if (item.kind === 'folder') await addShownFolder(bag, item);
    else if (item.tooLarge) {
      chosenFiles.addFolder(bag, {
        name: item.name,
        trouble: { code: 'pasted_too_large', maximum: 32 * 1024 * 1024 },
      });
    }
  }
  for (const { name, code } of answer.refused) chosenFiles.addFolder(bag, { name, trouble: { code } });
  return true;
}
