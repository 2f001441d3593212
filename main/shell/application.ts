import { join } from 'node:path';
import { app, BrowserWindow, nativeTheme, protocol, safeStorage, session } from 'electron';
import { applicationFolder } from './applicationFolder.ts';
