/** The words that read as true and as false, which differ between the domains of Core's records. */
import { truth } from '../shared/reading/loose.ts';

/** Artifacts, shared actions and the use policy. */
export const actionTruth = truth('true 1 yes y on', 'false 0 no n off', 'finite');
export const memoryTruth = truth('true 1 yes y', 'false 0 no n', 'never');
/** Live surfaces, live sessions and what the runtime reports of itself. */
export const liveTruth = truth('true 1 yes y on enabled', 'false 0 no n off disabled', 'finite');
export const deviceTruth = truth(
  'true 1 yes y on online connected ok',
  'false 0 no n off offline disconnected failed',
  'any',
);
export const betaTruth = truth(
  'true 1 yes y on enabled visible allowed',
  'false 0 no n off disabled hidden blocked',
  'any',
);
/** Permissions, where a number never means yes. */
export const permissionTruth = truth('true 1 yes on', 'false 0 no off', 'never');
