/** Which of Core's services a product can rely on in a deployment, told by the deployment's settings. */
import { words } from '../../../shared/reading/loose.ts';
import { PRODUCT } from '../../account/values.ts';

/** Text fit for ids: lower-case letters, digits and `_ . -`; the fallback when nothing is left. */
export const cleanSegment = (value: unknown, fallback = ''): string =>
  (words(value) ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9_.-]+/g, '-')
    .replace(/^-+|-+$/g, '') || fallback;

export interface VeskCoreServiceProfileInput {
  mode?: string;
  localAuthEnabled?: boolean;
  product?: string;
  stripeSecretKey?: string;
  stripePublishableKey?: string;
  gatewayConfigured?: boolean;
  gatewayUrl?: string;
  sandboxServiceConfigured?: boolean;
  sandboxServiceUrl?: string;
  userPoolResolved?: boolean;
  chatSyncBackend?: string;
  connectorBrokerConfigured?: boolean;
  connectorBrokerUrl?: string;
  nowIso?: string;
}

const MODES = new Map<string, DeploymentMode>([
  ['live', 'live'],
  ['production', 'live'],
  ['prod', 'live'],
  ['test', 'test'],
  ['staging', 'test'],
  ['stripe-test', 'test'],
  ['local', 'local-dev'],
  ['local-dev', 'local-dev'],
  ['development', 'local-dev'],
  ['dev', 'local-dev'],
]);
export type DeploymentMode = 'live' | 'test' | 'local-dev';

export const normalizeMode = (value: unknown, localAuthEnabled = false): DeploymentMode =>
  MODES.get(cleanSegment(value)) ?? (localAuthEnabled ? 'local-dev' : 'test');

type Status = 'available' | 'degraded' | 'unavailable';

/** The payment provider behind a key, told by the form of the key. The key itself goes nowhere. */
export function stripeProvider(
  secretKey?: string,
  publishableKey?: string,
): { provider: 'unconfigured' | 'stripe-test' | 'stripe-live'; status: Status; detail: string } {
  const key = words(secretKey) ?? words(publishableKey);
  if (key === undefined) {
    const detail = 'Stripe keys are not configured for this Core service profile.';
    return { provider: 'unconfigured', status: 'unavailable', detail };
  }
  if (key.includes('_test_')) {
    const detail = 'Stripe test mode is configured; no live money is charged.';
    return { provider: 'stripe-test', status: 'available', detail };
  }
  if (key.includes('_live_')) {
    return { provider: 'stripe-live', status: 'available', detail: 'Stripe live mode is configured.' };
  }
  const detail = 'Stripe key is configured but the mode could not be inferred from the key prefix.';
  return { provider: 'stripe-test', status: 'degraded', detail };
}

const hasValue = (address: unknown) => words(address) !== undefined;

export function buildVeskCoreServiceProfile(input: VeskCoreServiceProfileInput = {}) {
  const mode = normalizeMode(input.mode, input.localAuthEnabled);
  const isLocal = mode === 'local-dev';
  const hasGateway = input.gatewayConfigured !== false && hasValue(input.gatewayUrl);
  const hasSandbox = input.sandboxServiceConfigured === true || hasValue(input.sandboxServiceUrl);
  const hasBroker = input.connectorBrokerConfigured === true || hasValue(input.connectorBrokerUrl);
  const hasLocalAuth = isLocal && input.localAuthEnabled !== false;
  const hasAuth = !isLocal || hasLocalAuth;
  const hasPool = input.userPoolResolved !== false;
  const billing = stripeProvider(input.stripeSecretKey, input.stripePublishableKey);

  const statusOf = (isThere: boolean): Status => (isThere ? 'available' : 'unavailable');
  const service = (provider: string, status: Status, route: string, detail: string, missing?: string) => ({
    mode,
    provider,
    status,
    route,
    detail,
    ...(missing !== undefined && status === 'unavailable' && { missingConfig: [missing] }),
  });
  return {
    version: 'vesk_core_service_profile.v1' as const,
    product: cleanSegment(input.product, PRODUCT),
    mode,
    generatedAt: input.nowIso ?? new Date().toISOString(),
    services: {
      auth: service(
        hasLocalAuth ? 'local-dev-auth' : 'aws-cognito',
        statusOf(hasAuth),
        '/api/auth/me',
        isLocal
          ? 'Local test auth is enabled only on loopback/dev origins.'
          : 'Production auth is provided by the Core auth service.',
        'VESK_LOCAL_AUTH or production auth service',
      ),
      userPool: service(
        hasPool ? 'vesk-core.user-pool' : 'unconfigured',
        statusOf(hasPool),
        '/api/account/user-pool',
        'User pool, sandbox pool, and chat sync namespace are resolved by Vesk Core.',
      ),
      billing: service(
        billing.provider,
        billing.status,
        '/api/credits/topup',
        isLocal && billing.status === 'unavailable'
          ? 'Stripe is not configured; local-dev ledger may be used only when a product explicitly enables it.'
          : billing.detail,
        'STRIPE_SECRET_KEY or STRIPE_PUBLISHABLE_KEY',
      ),
      tokenMetering: service(
        hasGateway ? 'vesk-core-gateway' : isLocal ? 'local-dev-ledger' : 'unconfigured',
        statusOf(hasGateway || isLocal),
        '/api/credits/balance',
        hasGateway
          ? 'Token usage and credit balance are metered by the Vesk Core gateway.'
          : 'Gateway credit service is unavailable; product UI must show the unavailable state.',
      ),
      modelGateway: service(
        hasGateway ? 'vesk-core-gateway' : 'unconfigured',
        statusOf(hasGateway),
        '/v1/chat/completions',
        hasGateway
          ? 'Model inference routes through the Vesk Core model gateway.'
          : 'Model gateway URL is not configured or reachable in this profile.',
        'GATEWAY_URL',
      ),
      sandbox: service(
        isLocal ? 'local-sandbox' : 'cloud-sandbox',
        statusOf(hasSandbox),
        '/api/sandbox/leases',
        hasSandbox
          ? 'Sandbox lease requests are routed through Vesk Core.'
          : 'Sandbox service is not configured; UI must show sandbox_unavailable rather than fake previews.',
        'SANDBOX_SERVICE_URL or local sandbox adapter',
      ),
      chatSync: service(
        words(input.chatSyncBackend) ?? (isLocal ? 'local-dev-json' : 'mysql-conversations'),
        'available',
        '/api/chat/sync/state',
        isLocal
          ? 'Local test chat sync persists to the Core local-dev JSON store.'
          : 'Cloud chat sync persists through the Core account conversation backend.',
      ),
      mcpConnectorBroker: service(
        hasBroker ? 'vesk-core-broker' : 'unconfigured',
        statusOf(hasBroker),
        '/api/connectors',
        hasBroker
          ? 'Connector and MCP authorization is brokered by Vesk Core.'
          : 'Connector broker is not configured; connector UI must show connector-needed or unavailable.',
        'CONNECTOR_BROKER_URL or MCP broker configuration',
      ),
    },
    audit: { source: 'vesk-core.serviceProfile' as const },
  };
}
