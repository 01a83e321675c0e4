import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';

/**
 * Locks the folder for the service at this port, and returns the function that unlocks it. Two services would destroy
 * each other's database. A killed one leaves its lock file behind, but no longer answers at the port that it names.
 */
export async function lockDataFolder(folder: string, port: number): Promise<() => void> {
  const lock = join(folder, 'port');
  const holder = existsSync(lock) ? Number.parseInt(readFileSync(lock, 'utf8'), 10) : port;
  if (holder !== port && (await isTaken(holder))) {
    throw new Error(
      `${folder} is in use by the service at port ${holder}. Stop that one, or set DATA to another folder.`,
    );
  }
  mkdirSync(folder, { recursive: true });
  writeFileSync(lock, String(port));
  return () => rmSync(lock, { force: true });
}

function isTaken(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port || 0, 'localhost');
    const finish = (answer: boolean) => {
      socket.destroy();
      resolve(answer);
    };
    socket.once('connect', () => finish(true)).once('error', () => finish(false));
  });
}
