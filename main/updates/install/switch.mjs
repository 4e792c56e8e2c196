// Replaces the old version by the new one: waits until the old one has ended, and starts the new one. If that shows
// no window, the old one is started again. It needs nothing but the old version's Node.js:
//
//   node switch.mjs FOLDER OLD NEW PROCESS FILE
//
// PROCESS is the id of the old version's process. The new version removes FILE when it works.

import { spawn } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const POLL_MS = 100
/** So long the old version has to end. If it doesn't, the user has kept it open, and nothing is replaced. */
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

/** Waits for a condition. False when the time is over. Time in which the computer sleeps doesn't count. */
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
      return // all of its processes have ended
    }
    if (await until(() => !isAlive(pid), KILL_MS)) return
  }
}

/** The new version works, or the update was given up. */
const isSettled = () => !existsSync(unfinished)

if (!(await until(() => !isAlive(Number(pid)), END_MS))) {
  rmSync(unfinished, { force: true })
} else if (isSettled()) {
  start(from) // the update was given up meanwhile
} else {
  const newVersion = start(to)
  await until(() => isSettled() || newVersion.ended, WINDOW_MS)
  if (!isSettled()) {
    if (newVersion.pid) await end(newVersion)
    start(from)
  }
}
