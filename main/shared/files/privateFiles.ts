import fs from 'node:fs';
import { dirname } from 'node:path';
import { createPrivateFiles } from '../../../shared/files/privateFiles.ts';

export const privateFiles = createPrivateFiles({ fs, dirname, processId: process.pid, userId: process.getuid?.() });
