// Starts a PostgreSQL server of our own for a test run: a temporary folder, a socket in it, no port.

import { execFileSync, spawn } from 'node:child_process'
import { chownSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { findPostgres } from '../scripts/postgres.mjs'

/** The server refuses to run as root, so root hands it to the user that its package made. */
function serverUser() {
  if (process.getuid?.() !== 0) return {}
  const id = (flag: string) => Number(execFileSync('id', [flag, 'postgres'], { encoding: 'utf8' }))
  return { uid: id('-u'), gid: id('-g') }
}

/** Tests read the server’s address with `inject('postgres')`. Answers what stops the server and removes its folder. */
export default async function startPostgres(project: Pick<TestProject, 'provide'>) {
  const programs = findPostgres()
  if (!programs) throw new Error('PostgreSQL is not installed.')

  const user = serverUser()
  const folder = mkdtempSync(join(tmpdir(), 'pg-'))
  if (user.uid !== undefined) chownSync(folder, user.uid, user.gid)

  const data = join(folder, 'data')
  const options = { cwd: folder, ...user }
  const initdb = ['-D', data, '-U', 'postgres', '-A', 'trust', '-E', 'UTF8', '--no-sync']
  execFileSync(join(programs, 'initdb'), initdb, { ...options, stdio: 'ignore' })

  const settings = [
    'listen_addresses=',
    `unix_socket_directories=${folder}`,
    'max_connections=300',
    'fsync=off',
  ]
  const server = spawn(join(programs, 'postgres'), ['-D', data, ...settings.flatMap(one => ['-c', one])], {
    ...options,
    stdio: ['ignore', 'ignore', 'pipe'],
  })

  await new Promise<void>((resolve, reject) => {
    let output = ''
    server.on('error', reject)
    server.on('exit', code => reject(new Error(`PostgreSQL ended with ${code}: ${output}`)))
    server.stderr.on('data', chunk => {
      output += chunk
      if (output.includes('ready to accept connections')) resolve()
    })
  })

  server.stderr.removeAllListeners('data').resume()
  project.provide('postgres', `postgresql://postgres@localhost/postgres?host=${encodeURIComponent(folder)}`)

  return async () => {
    const ended = new Promise(resolve => server.on('exit', resolve))
    server.kill('SIGINT')
    await ended
    rmSync(folder, { recursive: true, force: true })
  }
}
