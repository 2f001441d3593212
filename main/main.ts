import './shell/scrubFirst.ts';
import { dirname } from 'node:path';
import { IPCManager } from './hub/ipcManager.ts';
import { installDesktopClientContractHeader } from './shared/core-requests/clientContractHeader.ts';
import { installDesktopVeskScopes } from './shared/core-requests/conversationScopes.ts';
import { runApplication } from './shell/application.ts';

installDesktopVeskScopes();
installDesktopClientContractHeader();
runApplication({ createHub: () => new IPCManager(), builtFolder: dirname(import.meta.dirname) });
