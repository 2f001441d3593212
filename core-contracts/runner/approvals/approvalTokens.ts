/** The references by which typed secrets reach the Runner. They stay in the main process: no card and no log has them. */
import { own } from '../../../shared/reading/read.ts';
import { like, object } from '../../../shared/reading/values.ts';

export const secretToken = like(/^[A-Za-z0-9_.:-]{8,256}$/); // assumed

const tokenOf =
  (kind: string, member: string) =>
  (params: unknown): string | null => {
    const request = object(params);
    if (!request || own(request, 'kind') !== kind) return null;
    const facts = object(own(object(own(request, 'subject')) ?? {}, member));
    return (facts && secretToken(own(facts, 'secretToken'))) ?? null;
  };
/** Of the Runner's request as it came. */
export const localRunnerSshSecretTokenOf = tokenOf('ssh_credential', 'ssh');
export const localRunnerVpnSecretTokenOf = tokenOf('vpn_takeover', 'vpn');
