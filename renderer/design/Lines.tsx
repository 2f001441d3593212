import type { ComponentProps } from 'react';

/**
 * A bare field of several lines, where what was typed in one go is undone in one go. Chromium ends a run of typing whenever
 * something is taken out of the page, and React would put each new text in the place of the old one as the content of the
 * element too. A default value of its own, though React advises against it, leaves that content alone.
 */
export const Lines = (props: ComponentProps<'textarea'>) => <textarea {...props} defaultValue="" />;
