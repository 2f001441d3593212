import { kernelMcpDeviceTail } from '../../../core-adapter/mcp/directory.ts';
import type { Spoken } from '../../words/useWords.ts';
import type { Connector } from './catalog.ts';
import type { connectorsWords } from './connectorsWords.ts';

/** Where it runs, in words. */
export function placeOf(
  { entry, server }: Connector,
  t: Spoken<typeof connectorsWords>,
  thisComputer: string | null,
): string {
  const site = entry?.config.executionSite ?? server?.executionSite;
  if (site?.kind !== 'runner') return t.inCloud;
  return site.deviceId === thisComputer ? t.here : t.elsewhere(kernelMcpDeviceTail(site.deviceId) ?? '');
}
