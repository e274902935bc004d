/*
 * Draws the requested pages in a worker thread and posts all the pictures back in one message.
 */
import { readFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { drawPages } from './drawPages'
import type { PagesToDraw } from './readPages'

const { name, bytes, pages } = workerData as PagesToDraw
parentPort!.postMessage(await drawPages(bytes ?? new Uint8Array(await readFile(name)), pages))
