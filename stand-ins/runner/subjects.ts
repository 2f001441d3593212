import { hostMethods } from './host/hostMethods.ts';
import type { Subject } from './runner.ts';

/** Whatever the Runner can do, a folder for each subject. */
export const SUBJECTS: readonly Subject[] = [hostMethods];
