/** Work for a device in the first version of the protocol. This device speaks the second one. */
import { exact, nullable, type Read } from '../../../shared/reading/read.ts';
import { code, count, digest, id, is, like, oneOf, time } from '../../../shared/reading/values.ts';
import { identifier } from '../../artifacts/forms.ts';
import { PRODUCTS } from '../registries/productForms.ts';

const name = code(160);

/** What a device is asked to do; a newer Core may name more. */
export const DeviceNodeCapabilityV1 = name;
export const DeviceNodeTaskLifecycleV1 = oneOf([
  'queued',
  'leased',
  'running',
  'succeeded',
  'failed',
  'cancelled',
  'expired',
]); // assumed

export const DeviceNodeTaskV1 = exact({
  type: is('device_node.task.v1'),
  taskId: identifier,
  operationId: identifier,
  contextId: id('context'),
  product: oneOf(PRODUCTS),
  nodeId: name,
  capability: DeviceNodeCapabilityV1,
  argumentsDigest: digest,
  authorizationVersion: like(/^device-authorization-v\d+$/),
  confirmationId: name,
  lifecycle: DeviceNodeTaskLifecycleV1,
  generation: count,
  fence: count,
  expiresAt: time,
  receiptId: nullable(id('device_receipt')),
  failureCode: nullable(name),
  createdAt: time,
  updatedAt: time,
  terminalAt: nullable(time),
});
export type DeviceNodeTaskV1 = Read<typeof DeviceNodeTaskV1>;
