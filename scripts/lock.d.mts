export function takeLock(file: string): (() => void) | null;
export function waitForLock(file: string): Promise<() => void>;
