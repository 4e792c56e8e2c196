// Changes from one version to the other while neither is needed: waits until the old one has ended, starts the new one,
// and starts the old one again if the new one shows no window. Plain JavaScript on Node.js alone, run by the old
// version's own: node switch.mjs FOLDER OLD NEW PROCESS FILE. The new version removes FILE when it works.

import { spawn } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const POLL_MS = 100
/** The user can still have kept the old version open. */
const END_MS = Number(process.env.PLOVIN_UPDATE_END_MS) || 60_000
const WINDOW_MS = Number(process.env.PLOVIN_UPDATE_WINDOW_MS) || 120_000
const KILL_MS = 5000

const [root = '', from = '', to = '', pid = '', unfinished = ''] = process.argv.slice(2)

const isAlive = id => {
  try {
    process.kill(id, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** False when the time is over, in which the computer's sleep doesn't count. */
async function until(condition, ms) {
  const end = performance.now() + ms
  while (!condition()) {
    if (performance.now() > end) return false
    await sleep(POLL_MS)
  }
  return true
}

function start(version) {
  const settings = join(root, 'settings.env')
  const options = existsSync(settings) ? [`--env-file=${settings}`] : []
  const script = join(root, version, 'main', 'index.js')
  const child = spawn(join(root, version, 'node'), [...options, script], { detached: true, stdio: 'ignore' })
  const state = { pid: child.pid, ended: false }
  const over = () => {
    state.ended = true
  }
  child.on('exit', over).on('error', over).unref()
  return state
}

async function end({ pid }) {
  for (const signal of ['SIGTERM', 'SIGKILL']) {
    try {
      process.kill(-pid, signal)
    } catch {
      return // nothing of it is left
    }
    if (await until(() => !isAlive(pid), KILL_MS)) return
  }
}

const isSettled = () => !existsSync(unfinished)

if (!(await until(() => !isAlive(Number(pid)), END_MS))) {
  rmSync(unfinished, { force: true })
} else if (isSettled()) {
  start(from) // it was given up meanwhile
} else {
  const fresh = start(to)
  await until(() => isSettled() || fresh.ended, WINDOW_MS)
  if (!isSettled()) {
    if (fresh.pid) await end(fresh)
    start(from)
  }
}
