import './shell/scrubFirst.ts';
import { dirname } from 'node:path';
import { installDesktopClientContractHeader } from './shared/core-requests/clientContractHeader.ts';
import { installDesktopVeskScopes } from './shared/core-requests/conversationScopes.ts';
import { installNetworkWay } from './shared/core-requests/networkWay.wiring.ts';
import { runApplication } from './shell/application.ts';

installNetworkWay();
installDesktopVeskScopes();
installDesktopClientContractHeader();
runApplication({
  async loadHub() {
    const { IPCManager } = await import('./hub/ipcManager.ts');
    return () => new IPCManager();
  },
  builtFolder: dirname(import.meta.dirname),
});
