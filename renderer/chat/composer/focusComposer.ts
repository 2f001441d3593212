export const composerField = () => document.querySelector<HTMLElement>('.Composer-field');

/** For who takes away what had the focus: the next thing is mostly to write. */
export const focusComposer = () => composerField()?.focus({ preventScroll: true });
