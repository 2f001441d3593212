import { orNull, type Read, type Reader, record, to } from '../../shared/reading/read.ts';
import { displayText, like, text } from '../../shared/reading/values.ts';

export const RENDERER_CONTEXT_MENU_LIMITS = { items: 12, labelChars: 80, idChars: 64 } as const;

const { items, labelChars, idChars } = RENDERER_CONTEXT_MENU_LIMITS;
const id = like(/^[\w:-]+$/, idChars);
const enabled: Reader<boolean> = value => value !== false;
const separatorBefore: Reader<boolean> = value => value === true;
const item = record({
  id: to(text(), value => id(value.trim())),
  label: displayText(labelChars),
  enabled,
  separatorBefore,
});
const readItem = orNull(item);

export type RendererContextMenuItem = Read<typeof item>;

/** The items that the page wants in a native menu; bad ones are left out. Null when none is left. */
export function rendererContextMenuItems(input: unknown): RendererContextMenuItem[] | null {
  if (!Array.isArray(input)) return null;
  const valid = input.slice(0, items).flatMap(entry => readItem(entry) ?? []);
  return valid.length > 0 ? valid : null;
}
