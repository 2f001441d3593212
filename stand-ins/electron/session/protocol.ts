import { isPrivateScheme, registerScheme } from './schemes.ts';

export type SchemeHandler = (request: Request) => Response | Promise<Response>;

/** The scheme handlers of one partition. */
export class Protocol {
  readonly #handlers = new Map<string, SchemeHandler>();

  handle(scheme: string, handler: SchemeHandler) {
    if (!isPrivateScheme(scheme))
      throw new Error(`Only registered private schemes can be handled here, not ${scheme}.`);
    if (this.#handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    this.#handlers.set(scheme, handler);
  }

  unhandle(scheme: string) {
    if (!this.#handlers.delete(scheme)) throw new Error(`Failed to unhandle protocol: ${scheme}`);
  }

  isProtocolHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }

  /** For the stand-in itself. */
  handlerOf(scheme: string): SchemeHandler | undefined {
    return this.#handlers.get(scheme);
  }
}

let isRegistered = false;
let isReady = () => false;

export function registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]) {
  if (isReady()) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
  // A second call would silently replace the first one.
  if (isRegistered) throw new Error('protocol.registerSchemesAsPrivileged can be called only once');
  isRegistered = true;
  for (const { scheme, privileges } of schemes) registerScheme(scheme, privileges);
}

export function connectReadiness(ready: () => boolean) {
  isReady = ready;
}
