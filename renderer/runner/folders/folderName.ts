import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';

/** The last part of its path. */
export const folderName = ({ displayPath }: Pick<LocalRunnerBindingSummary, 'displayPath'>): string =>
  displayPath.split(/[\\/]/).findLast(Boolean) ?? displayPath;
