/** Where the BFF and the Core gateway are, for the whole life of the process. */
import {
  baseAddress,
  DESKTOP_DEFAULT_BFF_BASE_URL,
  DESKTOP_DEFAULT_CORE_GATEWAY_URL,
} from '../../../core-adapter/core-access/coreEndpoints.ts';

export interface CoreRequestBases {
  bff: string;
  gateway: string;
}

/** An empty variable counts as none. */
export function coreRequestBases(env: Readonly<Record<string, string | undefined>>): CoreRequestBases {
  const first = (...urls: (string | undefined)[]) => urls.map(url => baseAddress(url ?? '')).find(Boolean) ?? '';
  return {
    bff: first(env['VESKBRELL_AUTH_API_BASE_URL'], DESKTOP_DEFAULT_BFF_BASE_URL),
    gateway: first(env['VESKBRELL_CORE_GATEWAY_URL'], env['VESK_CORE_GATEWAY_URL'], DESKTOP_DEFAULT_CORE_GATEWAY_URL),
  };
}

export const CORE_REQUEST_BASES = coreRequestBases(process.env);
/** @public */
export const AUTH_API_BASE_URL = CORE_REQUEST_BASES.bff;
export const CORE_GATEWAY_BASE_URL = CORE_REQUEST_BASES.gateway;
