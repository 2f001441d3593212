/**
 * Folders that the user added to a message. Their content stays on this computer: the text only names them, in a block at
 * its end, where Core and the agent of this device find them.
 */
import { parsedJson } from '../../shared/json.ts';
import { ifReads, isRecord, list, own, type Read, record, where } from '../../shared/reading/read.ts';
import { count, oneOf, text } from '../../shared/reading/values.ts';
import { fittedName } from './fittedName.ts';

export const ASSISTANT_RUN_LOCAL_FOLDER_MARKER =
  'Local folder references (chosen by the user on this computer; folder contents were not uploaded with this message):';
const MARKER_LINE = `${ASSISTANT_RUN_LOCAL_FOLDER_MARKER}\n`;
/** One line stays empty between the text and the block. */
const GAP = '\n\n';
export const LOCAL_FOLDER_REFERENCE_LIMIT = 32;

const MIME_TYPES = { folder: 'inode/directory', workspace: 'application/x-veskbrell-workspace' } as const;

/** What the composer knows of a folder; the paths never reach Core. */
export interface LocalFolderDraft {
  id: string;
  name?: string;
  type?: string;
  mimeType?: string;
  rootPath?: string;
  path?: string;
  projectId?: string;
  entryCount?: number;
}

const reference = record({
  kind: oneOf(['folder', 'workspace']),
  name: where(text(255), name => name.trim() !== ''),
  entryCount: ifReads(count),
});
export type LocalFolderReference = Read<typeof reference>;
const references = list(reference, LOCAL_FOLDER_REFERENCE_LIMIT);

export type PresentedLocalFolderReference = LocalFolderReference & {
  id: string;
  /** Of equal folders. */
  key: string;
};

function kindOf(draft: unknown): LocalFolderReference['kind'] | null {
  if (!isRecord(draft)) return null;
  const type = own(draft, 'type');
  const mimeType = own(draft, 'mimeType');
  if (type === 'workspace' || mimeType === MIME_TYPES.workspace) return 'workspace';
  return type === 'folder' || mimeType === MIME_TYPES.folder ? 'folder' : null;
}

export const isAssistantRunLocalFolderReference = (draft: unknown): boolean => kindOf(draft) !== null;

const segmentsOf = ({ rootPath, path }: LocalFolderDraft): string[] =>
  (rootPath || path || '').split(/[/\\]/).filter(segment => segment !== '');

function fitFolderReferenceLabel(label: string): string {
  const clean = label.replace(/[\u0000-\u001f\u007f]/g, ' ').trim();
  return fittedName(clean === '' ? 'folder' : clean);
}

/** The first free one of `docs`, `docs (2)`, `docs (3)` and on. */
function freeLabel(base: string, given: ReadonlySet<string>): string {
  let label = base;
  for (let ordinal = 2; given.has(label); ordinal++) label = `${base} (${ordinal})`;
  return label;
}

/** The folders among the drafts, each once, with labels that tell them apart. */
export function presentAssistantRunLocalFolderReferences(
  drafts: readonly LocalFolderDraft[],
): PresentedLocalFolderReference[] {
  const folders = new Map<string, { draft: LocalFolderDraft; kind: LocalFolderReference['kind']; path: string[] }>();
  for (const draft of drafts) {
    const kind = kindOf(draft);
    if (!kind) continue;
    const path = segmentsOf(draft);
    const { projectId, name = '' } = draft;
    const project = kind === 'workspace' && projectId ? `project:${projectId}` : `name:${kind}:${name}`;
    const key = path.length > 0 ? `path:${path.join('/')}` : project;
    if (!folders.has(key)) folders.set(key, { draft, kind, path });
  }

  const nameOf = ({ draft, path }: { draft: LocalFolderDraft; path: string[] }) =>
    (draft.name || path.at(-1) || '').trim() || 'folder';
  const shared = Map.groupBy(folders.values(), nameOf);
  const given = new Set<string>();
  return Array.from(folders, ([key, folder]) => {
    const { draft, kind, path } = folder;
    const name = nameOf(folder);
    const parent = shared.get(name)!.length > 1 ? path.at(-2) : undefined;
    const label = freeLabel(parent === undefined ? name : `${parent}/${name}`, given);
    given.add(label);
    const entryCount = count(draft.entryCount);
    return {
      id: draft.id,
      key,
      kind,
      name: fitFolderReferenceLabel(label),
      ...(entryCount !== undefined && { entryCount }),
    };
  });
}

/** The folder as the window shows it. */
export const presentLocalFolderReference = ({ kind, name, entryCount }: LocalFolderReference, id: string) => ({
  id,
  name,
  type: kind,
  mimeType: MIME_TYPES[kind],
  base64: '' as const,
  size: 0,
  ...(entryCount !== undefined && { entryCount }),
});

/** The text with the block at its end, which holds no more references than are read back. */
export function buildAssistantRunLocalFolderReferenceText(
  text: string,
  references: readonly LocalFolderReference[],
): string {
  if (references.length === 0) return text;
  const written = references
    .slice(0, LOCAL_FOLDER_REFERENCE_LIMIT)
    .map(({ kind, name, entryCount }) => ({ kind, name, entryCount }));
  return (text === '' ? '' : text + GAP) + MARKER_LINE + JSON.stringify(written);
}

/** The text without the block, and what the block says. A block that does not read is text like any other. */
export function splitAssistantRunLocalFolderReferenceText(content: string): {
  text: string;
  references: LocalFolderReference[];
} {
  const gap = content.lastIndexOf(GAP + MARKER_LINE);
  const begin = gap >= 0 ? gap + GAP.length : 0;
  const found = content.startsWith(MARKER_LINE, begin)
    ? references(parsedJson(content.slice(begin + MARKER_LINE.length)))
    : undefined;
  return found ? { text: content.slice(0, Math.max(0, gap)), references: found } : { text: content, references: [] };
}
