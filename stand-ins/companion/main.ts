// The companion, or with a path and arguments one of the tools of macOS, on the desktop of the process that started it.
import { connect } from 'node:net';
import { socketOf } from './socket.ts';

const [tool, ...args] = process.argv.slice(2);
const socket = connect(socketOf(process.ppid));
socket.on('error', error => {
  console.error(`There is no desktop to act on: ${error.message}`);
  process.exit(1);
});

if (tool === undefined) {
  socket.write(`${JSON.stringify({ companion: process.pid })}\n`);
  process.stdin.pipe(socket);
  socket.pipe(process.stdout);
  socket.on('close', () => process.exit(0));
} else {
  socket.write(`${JSON.stringify({ tool, args })}\n`);
  const pieces: Buffer[] = [];
  socket.on('data', piece => pieces.push(piece));
  socket.on('end', () => {
    const { code, stdout } = JSON.parse(Buffer.concat(pieces).toString()) as { code: number; stdout: string };
    process.stdout.write(stdout, () => process.exit(code));
  });
}
