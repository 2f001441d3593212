type MenuItem = Electron.MenuItemConstructorOptions;

const MAX_SUGGESTIONS = 5;

export type PageClick = Pick<
  Electron.ContextMenuParams,
  | 'x'
  | 'y'
  | 'linkURL'
  | 'hasImageContents'
  | 'isEditable'
  | 'selectionText'
  | 'misspelledWord'
  | 'dictionarySuggestions'
  | 'editFlags'
>;

export interface PageMenuActions {
  cut(): void;
  copy(): void;
  paste(): void;
  selectAll(): void;
  replaceMisspelling(word: string): void;
  copyImageAt(x: number, y: number): void;
  copyText(text: string): void;
  openInBrowser(url: string): void;
  /** Null where the system has no dictionary to look a word up in. */
  lookUp: (() => void) | null;
}

/** The window's standard context menu. Empty where there is nothing to do. */
export function pageContextMenu(at: PageClick, zh: boolean, actions: PageMenuActions): MenuItem[] {
  const item = (chinese: string, english: string, click: () => void, enabled = true): MenuItem => ({
    label: zh ? chinese : english,
    enabled,
    click,
  });
  const { editFlags, linkURL } = at;
  const selected = at.selectionText.trim();
  const groups: MenuItem[][] = [
    at.misspelledWord === ''
      ? []
      : at.dictionarySuggestions.slice(0, MAX_SUGGESTIONS).map(word => ({
          label: word,
          click: () => actions.replaceMisspelling(word),
        })),
    selected !== '' && actions.lookUp ? [item('查询所选文字', 'Look Up Selection', actions.lookUp)] : [],
    /^https:/i.test(linkURL)
      ? [
          item('在浏览器中打开链接', 'Open Link in Browser', () => actions.openInBrowser(linkURL)),
          item('复制链接', 'Copy Link', () => actions.copyText(linkURL)),
        ]
      : [],
    at.hasImageContents ? [item('复制图片', 'Copy Image', () => actions.copyImageAt(at.x, at.y))] : [],
    at.isEditable
      ? [
          item('剪切', 'Cut', actions.cut, editFlags.canCut),
          item('复制', 'Copy', actions.copy, editFlags.canCopy),
          item('粘贴', 'Paste', actions.paste, editFlags.canPaste),
          item('全选', 'Select All', actions.selectAll, editFlags.canSelectAll),
        ]
      : selected !== ''
        ? [item('复制', 'Copy', actions.copy, editFlags.canCopy)]
        : [],
  ];
  return groups
    .filter(group => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : [{ type: 'separator' as const }, ...group]));
}
