/** For who takes away what had the focus: the next thing is mostly to write. */
export const focusComposer = () =>
  document.querySelector<HTMLElement>('.Composer-field')?.focus({ preventScroll: true });
