// Asks the copy of another browser's database one question.
import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';

import { errorCode } from '#shared/coded-error.ts';
import type { SnapshotAnswer } from './sqlite-snapshot.ts';

function answer(): SnapshotAnswer {
  const { file, sql, parameters } = workerData;
  try {
    const database = new DatabaseSync(file);
    try {
      // Its rows have no prototype, which doesn't survive the message anyway.
      return { rows: database.prepare(sql).all(...parameters) };
    } finally {
      database.close();
    }
  } catch (error) {
    return { message: 'Browser history snapshot could not be queried.', code: errorCode(error) };
  }
}

parentPort?.postMessage(answer());
