import './shell/scrubFirst.ts';
import { dirname } from 'node:path';
import { installDesktopClientContractHeader } from './ipc/clientContractHeader.ts';
import { IPCManager } from './ipc/ipcManager.ts';
import { runApplication } from './shell/application.ts';

installDesktopClientContractHeader();
runApplication({ createHub: () => new IPCManager(), builtFolder: dirname(import.meta.dirname) });
