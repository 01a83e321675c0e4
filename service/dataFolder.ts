import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';

/**
 * Takes the folder for the service at this port, until the returned function is called. Two services would destroy
 * each other's database. One that was killed leaves its note here, but its port is free.
 */
export async function holdDataFolder(folder: string, port: number): Promise<() => void> {
  const note = join(folder, 'port');
  const holder = existsSync(note) ? Number.parseInt(readFileSync(note, 'utf8'), 10) : port;
  if (holder !== port && (await isTaken(holder))) {
    throw new Error(
      `${folder} is in use by the service at port ${holder}. Stop that one, or set DATA to another folder.`,
    );
  }
  mkdirSync(folder, { recursive: true });
  writeFileSync(note, String(port));
  return () => rmSync(note, { force: true });
}

function isTaken(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port || 0, 'localhost');
    const end = (answer: boolean) => {
      socket.destroy();
      resolve(answer);
    };
    socket.once('connect', () => end(true)).once('error', () => end(false));
  });
}
