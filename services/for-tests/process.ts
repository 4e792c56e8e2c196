// The services in a process of their own, for what can't be seen from inside: their speed, and what is left of them
// when they are killed.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { Services } from '..'

/** Starts a module of this folder in a process of its own, and waits for its first message. */
export async function startProcess<T>(
  module: string,
  args: unknown[] = [],
  errors: 'inherit' | 'ignore' = 'inherit',
) {
  const entry = JSON.stringify(join(import.meta.dirname, module))
  const started = spawn(
    process.execPath,
    [
      '--input-type=module',
      '--eval',
      `await (await import('vite')).runnerImport(${entry})`,
      JSON.stringify(args),
    ],
    { cwd: import.meta.dirname, stdio: ['ignore', 'inherit', errors, 'ipc'] },
  )
  const message = await new Promise<T>((resolve, reject) => {
    started.once('message', message => resolve(message as T))
    started.once('exit', code => reject(new Error(`${module} ended with ${code} before it answered.`)))
  })
  return { process: started, message }
}

export interface ServerProcess {
  addresses: Services['addresses']
  /** How long it has kept a processor busy, in ms. */
  busyMs(): Promise<number>
  /** Without a word of warning. */
  kill(): Promise<void>
}

/** `errors`: whether what it complains about is shown. `team`: as others reach it over a network. */
export async function serverProcess(
  folder: string,
  database?: string,
  { errors = 'inherit' as 'inherit' | 'ignore', team = false } = {},
): Promise<ServerProcess> {
  const { process: server, message: addresses } = await startProcess<Services['addresses']>(
    'process-entry.ts',
    [folder, database, team],
    errors,
  )
  const ended = new Promise<void>(resolve => server.once('exit', () => resolve()))
  return {
    addresses,
    busyMs() {
      const answer = new Promise<number>(resolve => server.once('message', ms => resolve(Number(ms))))
      server.send('busy')
      return answer
    },
    kill() {
      server.kill('SIGKILL')
      return ended
    },
  }
}

/** The first person sets up the installation by signing in. Answers the headers of all their requests. */
export async function firstPerson(addresses: Services['addresses']): Promise<Record<string, string>> {
  const post = async (address: string, body: unknown, headers = {}) => {
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new Error(`${response.status} from ${address}: ${await response.text()}`)
    return response.json()
  }
  const signedIn = await post(
    `${addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword?key=any`,
    { email: 'ines@example.com', password: 'correct horse', returnSecureToken: true },
  )
  const headers = { authorization: `Bearer ${signedIn.idToken}`, 'content-type': 'application/json' }
  const me = await post(`${addresses.PLOVIN_PIPELINE_API_URL}/workspace`, { name: 'Home' }, headers)
  return { ...headers, 'x-workspace-id': me.data.workspace.id }
}
