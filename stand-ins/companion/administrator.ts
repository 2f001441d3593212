/** Plays the system's prompt for an administrator. What it then runs has the rights of whoever runs the application. */
import { execFile } from 'node:child_process';
import { tmpdir } from 'node:os';
import { dirname } from 'node:path';
import type { ToolAnswer } from './macTools.ts';

const STATEMENT = /^do shell script (".*") with administrator privileges with prompt (".*")$/s;
/** Only root writes there. */
const ROOT_FOLDER = '/var/run/';

/** Null for a script that needs no administrator. */
export async function answerAsAdministrator(
  [, statement = '']: readonly string[],
  confirms: (prompt: string) => Promise<boolean>,
): Promise<ToolAnswer | null> {
  const [, command, prompt] = STATEMENT.exec(statement) ?? [];
  if (command === undefined || prompt === undefined) return null;
  if (!(await confirms(JSON.parse(prompt)))) return { code: 1, stdout: '' };
  const line = String(JSON.parse(command)).replaceAll(ROOT_FOLDER, `${tmpdir()}/`);
  const PATH = `${dirname(process.execPath)}:/usr/bin:/bin:/usr/sbin:/sbin`;
  return new Promise(resolve => {
    execFile('/bin/sh', ['-c', line], { env: { PATH } }, (error, stdout) =>
      resolve({ code: error ? Number(error.code) || 1 : 0, stdout }),
    );
  });
}
