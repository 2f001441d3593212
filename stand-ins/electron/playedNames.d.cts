export function playNames(browserSwitches: readonly string[]): void;
