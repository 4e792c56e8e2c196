// Remembers on disk which containers the checks have started. When the application is killed, they go on running, and its next start removes
// them.

import { getShellEnv, isAlive, run } from '../../../../core/process'
import { settingsFile } from '../../../../core/settings-file'

interface Container {
  /** The Docker program that knows it. */
  bin: string
  /** The application's process. */
  pid: number
}

/** By the containers' names. */
const file = settingsFile<Record<string, Container | undefined>>('check-containers.json')
const REMOVE_MS = 30_000

export const noteContainer = (name: string, bin: string): void => write(name, { bin, pid: process.pid })
export const forgetContainer = (name: string): void => write(name, undefined)

function write(name: string, container: Container | undefined): void {
  try {
    file.change({ [name]: container })
  } catch (error) {
    // The check can do its work all the same.
    console.warn(`[plovin] ${name} isn’t noted: ${(error as Error).message}`)
  }
}

/** Called once at start-up, before any check begins. When Docker doesn't answer, the containers are tried again at the next start. */
export async function removeLeftContainers(): Promise<void> {
  for (const [name, container] of Object.entries(file.read())) {
    // An application that still runs may need its container. If it had the number of this process, it has ended: here, no check
    // has begun yet.
    if (!container || (container.pid !== process.pid && isAlive(container.pid))) continue
    const options = { env: await getShellEnv(), timeoutMs: REMOVE_MS, windowsHide: true }
    const { code, stderr } = await run(container.bin, ['rm', '-f', '-v', name], options)
    if (code === 0 || /no such container/i.test(stderr)) forgetContainer(name)
  }
}
