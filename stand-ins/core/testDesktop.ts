import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { authRoutes } from '../../core-contracts/account/routes.ts';
import { DESKTOP_CLIENT_ID } from '../../core-contracts/account/values.ts';
import { deviceRoutes } from '../../core-contracts/device-node/routes.ts';
import {
  buildDesktopDeviceRequestProofPayload,
  buildDeviceRegistrationProofPayload,
} from '../../core-contracts/device-node/signedTexts.ts';
import {
  DESKTOP_CLIENT_ID_HEADER,
  DEVICE_SIGNATURE_HEADERS,
  PRODUCT_FORM_HEADER,
} from '../../core-contracts/headers.ts';
import type { AnyRoute, Method } from '../../core-contracts/routes.ts';
import type { LocalCore } from './localCore.ts';

const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex');

export interface Answer {
  status: number;
  headers: Headers;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into it freely
  body: any;
}

/** The smallest desktop that a test of the local Core needs: it asks, signs in, registers its key and signs. */
export function createTestDesktop(core: LocalCore) {
  const keys = generateKeyPairSync('ed25519');
  const publicKey = String(keys.publicKey.export({ type: 'spki', format: 'pem' }));
  const deviceId = sha256(Buffer.from(keys.publicKey.export({ format: 'jwk' }).x!, 'base64url'));
  const signText = (text: string) => sign(null, Buffer.from(text), keys.privateKey).toString('base64url');
  const desktop = { deviceId, token: '', deviceToken: '', ask, signed, login, register, signText };

  async function ask(
    route: AnyRoute,
    path: string,
    of: { method?: Method; body?: unknown; headers?: Record<string, string>; signal?: AbortSignal } = {},
  ): Promise<Answer> {
    const { method = route.methods[0]!, body, headers, signal } = of;
    const answer = await fetch((route.side === 'bff' ? core.bffUrl : core.gatewayUrl) + path, {
      method,
      headers: {
        [DESKTOP_CLIENT_ID_HEADER]: DESKTOP_CLIENT_ID,
        [PRODUCT_FORM_HEADER]: 'veskbrell_desktop_shell',
        ...(desktop.token ? { authorization: `Bearer ${desktop.token}` } : {}),
        ...headers,
      },
      ...(body === undefined ? {} : { body: typeof body === 'string' ? body : JSON.stringify(body) }),
      ...(signal ? { signal } : {}),
    });
    const text = await answer.text();
    const json = answer.headers.get('content-type')?.startsWith('application/json');
    return { status: answer.status, headers: answer.headers, body: json && text ? JSON.parse(text) : text };
  }

  function signed(route: AnyRoute, path: string, body: unknown, of: { signal?: AbortSignal; forge?: string } = {}) {
    const { forge, ...more } = of;
    const text = JSON.stringify(body);
    const nonce = randomBytes(18).toString('base64url');
    const signedAtMs = Date.now();
    const bodyDigest = sha256(forge ?? text);
    const method = route.methods[0]!;
    const headers = {
      [DEVICE_SIGNATURE_HEADERS.deviceId]: deviceId,
      [DEVICE_SIGNATURE_HEADERS.deviceToken]: desktop.deviceToken,
      [DEVICE_SIGNATURE_HEADERS.signedAt]: String(signedAtMs),
      [DEVICE_SIGNATURE_HEADERS.nonce]: nonce,
      [DEVICE_SIGNATURE_HEADERS.signature]: signText(
        buildDesktopDeviceRequestProofPayload({ deviceId, method, path, bodyDigest, signedAtMs, nonce }),
      ),
    };
    return ask(route, path, { body: text, headers, ...more });
  }

  async function login({ email, password }: { email: string; password: string } = core.people.user) {
    const answer = await ask(authRoutes.login, authRoutes.login.path(), { body: { email, password } });
    if (answer.status === 200) desktop.token = answer.body.token;
    return answer;
  }

  async function register() {
    const told = { device_name: 'test', device_id: deviceId, public_key: publicKey };
    const path = deviceRoutes.register.path();
    const first = await ask(deviceRoutes.register, path, { body: told });
    const nonce = first.body.error?.challenge?.nonce;
    if (!nonce) return first;
    const signedAtMs = Date.now();
    const signature = signText(buildDeviceRegistrationProofPayload({ deviceId, nonce, signedAtMs }));
    const proof = { nonce, signature, signedAt: signedAtMs };
    const answer = await ask(deviceRoutes.register, path, { body: { ...told, registration_proof: proof } });
    desktop.deviceToken = answer.body.deviceToken ?? '';
    return answer;
  }

  return desktop;
}
