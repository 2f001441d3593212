import './shell/scrubFirst.ts';
import { dirname } from 'node:path';
import { IPCManager } from './hub/ipcManager.ts';
import { installDesktopClientContractHeader } from './shared/core-requests/clientContractHeader.ts';
import { runApplication } from './shell/application.ts';

installDesktopClientContractHeader();
runApplication({ createHub: () => new IPCManager(), builtFolder: dirname(import.meta.dirname) });
