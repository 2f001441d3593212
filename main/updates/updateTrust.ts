/** Who may change this application, and what it needs of Core. */

/** Set by the build for a deployment: its key pair's public half, and its release host. */
declare const VESKBRELL_UPDATES: { readonly publicKey: string; readonly source: string } | undefined;
const built = typeof VESKBRELL_UPDATES === 'undefined' ? { publicKey: '', source: '' } : VESKBRELL_UPDATES;

/** An Ed25519 key as a PEM text. Without one no update is ever looked for. */
export const UPDATE_PUBLIC_KEY = built.publicKey;
export const UPDATE_SOURCE = built.source;
/** For builds that are tried out against releases before anybody gets them. @public */
export const UPDATE_ACCEPTANCE = false;

export interface UpdateTrust {
  publicKey: string;
  /** Without a slash at its end. */
  source: string;
}

/** Null where nobody's updates are trusted. Only an unpackaged application believes its environment. */
export function updateTrust(env: NodeJS.ProcessEnv, isPackaged: boolean): UpdateTrust | null {
  const given = isPackaged ? {} : env;
  const publicKey = given['VESKBRELL_UPDATE_PUBLIC_KEY'] || UPDATE_PUBLIC_KEY;
  const source = (given['VESKBRELL_UPDATE_SOURCE'] || UPDATE_SOURCE).replace(/\/+$/, '');
  return publicKey && source ? { publicKey, source } : null;
}

/** The Core contract that this shell was built and verified against. */
export const SHELL_CONTRACT_BASELINE = 'c2.48.0';

export const SHELL_COMPATIBILITY = {
  contract: { policy: 'same-major-min-minor', min: SHELL_CONTRACT_BASELINE },
  minCore: '0.1.0',
  requiredRunnerFeatures: [],
} as const;
