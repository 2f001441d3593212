import { offerFocus } from '../../design/offerFocus.ts';

/** The `ref` of a form that the person has just opened: they write on in its first field. */
export const startInField = (form: HTMLElement | null) => offerFocus(form?.querySelector('input'));
