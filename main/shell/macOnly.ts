/** Calls a method that the platform offers on macOS only; elsewhere nothing happens. */
export function callOnMac(target: object, method: string, ...args: unknown[]): void {
  const member: unknown = Reflect.get(target, method);
  if (typeof member === 'function') member.apply(target, args);
}
