// biome-ignore-all lint/performance/useDomNodeTextContent: what is hidden in a text is not read.
/** How text and choices get into the fields of a page. */
import type { Controls, PageElement } from './controls.ts';

export function makeWriting({ pressed, focused, isDrawn }: Controls) {
  const tidy = (text: string) => text.replace(/\s+/g, ' ').trim();
  const fieldAt = (start: PageElement) => (start.isContentEditable ? start : pressed(start));
  function tellChange(element: PageElement) {
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
  }

  return {
    prepareType(start: PageElement): boolean {
      const element = fieldAt(start);
      const type = element.localName === 'input' ? element.type! : '';
      const takesNoText =
        /^(?:date|datetime-local|month|week|time|color|range|checkbox|radio|file|button|submit|reset|image)$/;
      if (takesNoText.test(type)) return false;
      const page = element.ownerDocument;
      const selection = page.defaultView!.getSelection()!;
      const hadCaret = selection.rangeCount > 0 && element.contains(selection.anchorNode);
      page.defaultView!.focus();
      element.focus({ preventScroll: true });
      if (typeof element.select === 'function') element.select();
      // The engine begins before what is written there.
      else if (element.isContentEditable && !hadCaret) {
        selection.selectAllChildren(element);
        selection.collapseToEnd();
      }
      // Each frame on the way must have it, too.
      for (let view: Window = page.defaultView!; view !== view.parent; view = view.parent) {
        const frame = view.frameElement;
        if (!frame || frame.ownerDocument.activeElement !== frame) return false;
      }
      const at = focused();
      const root = element.getRootNode() as ShadowRoot;
      if (at === element || root.activeElement === element) return true;
      return (
        (element.isContentEditable && element.contains(at)) || Boolean(at?.isContentEditable && at.contains(element))
      );
    },

    /** Null where what is written is drawn elsewhere. */
    heldText(start: PageElement) {
      const element = fieldAt(start);
      if (!isDrawn(element)) return null;
      return element.isContentEditable ? element.innerText : element.value;
    },

    /** Of a field that no text goes into, such as a date: false where that is no value of its kind. */
    setValue(start: PageElement, value: string): boolean {
      const element = pressed(start);
      if (element.disabled || element.readOnly) return false;
      const before = element.value!;
      element.focus({ preventScroll: true });
      element.value = value;
      if (element.value !== value) {
        element.value = before;
        return false;
      }
      tellChange(element);
      return true;
    },

    selectOptions(start: PageElement, values: string[]) {
      const found = pressed(start);
      if (found?.localName !== 'select') return { ok: false, reason: 'not_a_select' };
      const element = found as unknown as HTMLSelectElement;
      if (element.disabled) return { ok: false, reason: 'disabled' };
      const options = [...element.options].filter(option => !option.disabled);
      const chosen = values.map(
        value =>
          options.find(option => option.value === value) ??
          options.find(option => tidy(option.label || option.text) === tidy(value)),
      );
      if (chosen.includes(undefined) || (!element.multiple && chosen.length > 1))
        return { ok: false, reason: 'option_not_found' };
      element.focus({ preventScroll: true });
      for (const option of element.options) option.selected = chosen.includes(option);
      tellChange(found);
      return { ok: true };
    },
  };
}
