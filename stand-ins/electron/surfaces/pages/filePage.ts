import { existsSync } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import type { OwnPage } from '../host.ts';
import { markup, ownPage, type PageWorld } from './ownPage.ts';

interface Choice {
  /** What may be chosen: files, folders, or the name of a new file. */
  kind: 'file' | 'folder' | 'new';
  several: boolean;
  folder: string;
  name: string;
}

interface Listing {
  folder: string;
  parent: string | null;
  entries: { name: string; path: string; isFolder: boolean }[];
  problem?: string;
}

/** Answers the chosen paths. */
export function openDialogPage(options: Electron.OpenDialogOptions): OwnPage {
  const properties = options.properties ?? ['openFile'];
  const kind = properties.includes('openDirectory') ? 'folder' : 'file';
  const start = startOf(options.defaultPath);
  const choice: Choice = { kind, several: properties.includes('multiSelections'), folder: start.folder, name: '' };
  const canCreate = properties.includes('createDirectory');
  return filePage(options, choice, properties.includes('showHiddenFiles'), canCreate);
}

/** Answers the path of the file to write. */
export function saveDialogPage(options: Electron.SaveDialogOptions): OwnPage {
  const choice: Choice = { kind: 'new', several: false, ...startOf(options.defaultPath) };
  return filePage(options, choice, options.properties?.includes('showHiddenFiles') ?? false, true);
}

function startOf(path = ''): { folder: string; name: string } {
  const downloads = join(homedir(), 'Downloads');
  const standard = existsSync(downloads) ? downloads : homedir();
  if (!path) return { folder: standard, name: '' };
  if (!isAbsolute(path)) return { folder: standard, name: basename(path) };
  return { folder: path, name: '' };
}

type DialogOptions = Pick<Electron.SaveDialogOptions, 'title' | 'buttonLabel' | 'filters'>;

function filePage(options: DialogOptions, choice: Choice, showsHidden: boolean, canCreate: boolean): OwnPage {
  const title = options.title || { file: 'Open a file', folder: 'Choose a folder', new: 'Save as' }[choice.kind];
  const extensions = (options.filters ?? []).flatMap(filter => filter.extensions).map(one => one.toLowerCase());
  const fits = (name: string) =>
    extensions.length === 0 || extensions.includes('*') || extensions.includes(extname(name).slice(1).toLowerCase());

  async function list(folder: string): Promise<Listing> {
    const inside = await readdir(folder, { withFileTypes: true });
    const entries = await Promise.all(
      inside
        .filter(({ name }) => showsHidden || !name.startsWith('.'))
        .map(async entry => {
          const path = join(folder, entry.name);
          const isFolder = entry.isSymbolicLink() ? await isFolderAt(path) : entry.isDirectory();
          return { name: entry.name, path, isFolder };
        }),
    );
    const shown = entries.filter(entry => entry.isFolder || (choice.kind !== 'folder' && fits(entry.name)));
    shown.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
    const parent = dirname(folder);
    return { folder, parent: parent === folder ? null : parent, entries: shown };
  }

  return ownPage({
    title,
    width: 640,
    height: 560,
    body: markup`<h1>${title}</h1>
<div class="row"><button id="up" aria-label="Parent folder">↑</button><input type="text" id="folder" aria-label="Folder"></div>
<div class="list" role="listbox" aria-multiselectable="${String(choice.several)}"></div>
${choice.kind === 'new' && markup`<div class="row"><input type="text" id="name" aria-label="Name" value="${choice.name}"></div>`}
${
  canCreate &&
  markup`<div class="row" id="creation" hidden><input type="text" id="newName" aria-label="Name of the new folder">
<button id="createNow">Create</button></div>`
}
<p id="problem" role="status"></p>
<div class="buttons">
${canCreate && markup`<button id="create">New folder</button>`}
<button id="cancel">Cancel</button>
<button id="choose" class="main">${options.buttonLabel || (choice.kind === 'new' ? 'Save' : 'Open')}</button>
</div>`,
    data: choice,
    script: fileScript,
    async respond(request) {
      const { folder, create, join: name, exists } = request as Record<string, string>;
      try {
        if (exists !== undefined) return existsSync(exists);
        if (name !== undefined) return resolve(folder!, name);
        if (create !== undefined) {
          const created = resolve(folder!, create);
          await mkdir(created);
          return await list(created);
        }
        // A path typed by hand, or the one that the application proposed, may also name a file.
        if (await isFolderAt(folder!)) return await list(folder!);
        return { ...(await list(dirname(folder!))), file: basename(folder!) };
      } catch (error) {
        return { problem: (error as Error).message };
      }
    },
  });
}

const isFolderAt = (path: string) =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  );

function fileScript({ data, answer, request }: PageWorld<Choice>) {
  const field = (id: string) => document.getElementById(id) as HTMLInputElement;
  const list = document.querySelector('.list')!;
  let shown: Listing = { folder: data.folder, parent: null, entries: [] };
  let chosen: string[] = [];

  const say = (problem = '') => {
    field('problem').textContent = problem;
  };
  const mark = () => {
    for (const row of list.children) row.ariaSelected = String(chosen.includes((row as HTMLElement).dataset['path']!));
  };

  async function go(wanted: object) {
    const answered = (await request(wanted)) as Listing & { file?: string };
    say(answered.problem);
    if (answered.problem) return;
    shown = answered;
    chosen = [];
    field('folder').value = shown.folder;
    field('up').disabled = shown.parent === null;
    if (answered.file && field('name')) field('name').value = answered.file;
    list.replaceChildren(...shown.entries.map(rowOf));
  }

  function rowOf({ name, path, isFolder }: Listing['entries'][number]) {
    const row = document.createElement('button');
    row.role = 'option';
    row.dataset['path'] = path;
    row.textContent = isFolder ? `${name}/` : name;
    row.onclick = event => {
      if (isFolder === (data.kind === 'folder')) {
        const adds = data.several && (event.ctrlKey || event.metaKey);
        const others = chosen.filter(one => one !== path);
        chosen = adds ? (others.length < chosen.length ? others : [...chosen, path]) : [path];
        mark();
      }
      if (!isFolder && field('name')) field('name').value = name;
    };
    row.ondblclick = () => (isFolder ? go({ folder: path }) : choose());
    row.onkeydown = event => {
      if (event.key === 'ArrowRight' && isFolder) void go({ folder: path });
      const next = { ArrowDown: row.nextElementSibling, ArrowUp: row.previousElementSibling }[event.key];
      if (next) (next as HTMLElement).focus();
    };
    return row;
  }

  async function choose() {
    if (data.kind === 'folder') return answer(chosen.length > 0 ? chosen : [shown.folder]);
    if (data.kind === 'file') return chosen.length > 0 ? answer(chosen) : say('Choose a file first.');
    const name = field('name').value.trim();
    if (!name) return say('Give the file a name.');
    const path = await request({ folder: shown.folder, join: name });
    if ((await request({ exists: path })) && !confirmed(String(path))) return;
    answer(path);
  }

  let replaced = '';
  function confirmed(path: string) {
    if (replaced === path) return true;
    replaced = path;
    say('A file of this name exists. Choose again to replace it.');
    return false;
  }

  field('up').onclick = () => shown.parent && go({ folder: shown.parent });
  field('folder').onchange = () => go({ folder: field('folder').value });
  field('cancel').onclick = () => answer(null);
  field('choose').onclick = choose;
  if (field('create')) {
    const create = async () => {
      await go({ folder: shown.folder, create: field('newName').value.trim() });
      field('creation').hidden = field('problem').textContent === '';
    };
    field('create').onclick = () => {
      field('creation').hidden = false;
      field('newName').focus();
    };
    field('newName').onkeydown = event => void (event.key === 'Enter' && create());
    field('createNow').onclick = create;
  }
  document.onkeydown = event => {
    if (event.key === 'Escape') answer(null);
    if (event.key === 'Enter' && event.target === field('name')) void choose();
  };
  void go({ folder: data.folder });
}
