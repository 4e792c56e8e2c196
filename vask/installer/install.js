// @ts-check
// Puts the pack into the agents' folders, and takes it out again. A file that its owner has changed is theirs:
// it is neither replaced nor removed.

import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { AGENTS } from './agents.js'
import { filesFor, ROOT, VERSION } from './pack.js'

/**
 * What is installed where. Other programs read all of it but the sums.
 * @typedef {object} Manifest
 * @property {Record<string, string[]>} targets the files of each agent
 * @property {Record<string, string>} sums of each file, as it was written here
 */

/** @typedef {keyof typeof AGENTS} AgentId */

const MANIFEST = join(AGENTS.claude.folder, 'skills', 'vask', '.vask-manifest.json')

/**
 * Into Claude Code, the agents named, and those that have the commands already.
 * @param {AgentId[]} named
 * @returns the agents that have it now, and the files left as their owner wants them
 */
export function install(named) {
  const { targets: before, sums } = readManifest()
  const ids = /** @type {AgentId[]} */ (Object.keys(AGENTS)).filter(
    id => id === 'claude' || named.includes(id) || before[id]?.some(existsSync),
  )
  const files = ids.map(id => filesFor(AGENTS[id]))
  const targets = Object.fromEntries(ids.map((id, at) => [id, files[at]?.map(file => file.path) ?? []]))
  const current = new Set(Object.values(targets).flat())
  /** @type {string[]} */
  const kept = []
  try {
    for (const { path, text } of files.flat()) {
      if (!place(path, text, sums)) kept.push(path)
    }
    for (const path of Object.keys(sums)) {
      if (!current.has(path)) remove(path, sums)
    }
  } finally {
    // Also after a failure: what has been written must be found again.
    const installedAt = new Date().toISOString()
    write(
      MANIFEST,
      `${JSON.stringify({ version: VERSION, targets, pkgRoot: ROOT, installedAt, sums }, null, 2)}\n`,
    )
  }
  return { agents: ids.map(id => AGENTS[id]), kept }
}

/** @returns the files that were left, because their owner has changed them */
export function uninstall() {
  const { targets, sums } = readManifest()
  const files = new Set([...Object.values(targets).flat(), ...Object.keys(sums)])
  const kept = [...files].filter(path => !remove(path, sums))
  attempt('remove', MANIFEST, () => rmSync(MANIFEST, { force: true }))
  removeEmptyFolders(dirname(MANIFEST))
  return kept
}

/** @returns {Manifest} */
function readManifest() {
  try {
    const { targets = {}, sums = {} } = JSON.parse(readFileSync(MANIFEST, 'utf8'))
    return { targets, sums }
  } catch {
    return { targets: {}, sums: {} }
  }
}

/** @type {(path: string, text: string, sums: Manifest['sums']) => boolean} */
function place(path, text, sums) {
  const there = read(path)
  if (there !== null && there !== text && sumOf(there) !== sums[path]) return false
  if (there !== text) write(path, text)
  sums[path] = sumOf(text)
  return true
}

/** @type {(path: string, sums: Manifest['sums']) => boolean} */
function remove(path, sums) {
  const there = read(path)
  const written = sums[path]
  delete sums[path]
  if (there !== null) {
    if (sumOf(there) !== written) return false
    attempt('remove', path, () => rmSync(path))
  }
  removeEmptyFolders(dirname(path))
  return true
}

/** Up to the agent's own folder. */
function removeEmptyFolders(/** @type {string} */ folder) {
  const inAgent = Object.values(AGENTS).some(agent => `${folder}${sep}`.startsWith(`${agent.folder}${sep}`))
  if (!inAgent) return
  try {
    rmdirSync(folder)
  } catch {
    return
  }
  removeEmptyFolders(dirname(folder))
}

/** @type {(path: string) => string | null} */
function read(path) {
  return attempt('read', path, () => (existsSync(path) ? readFileSync(path, 'utf8') : null))
}

/** @type {(path: string, text: string) => void} */
function write(path, text) {
  attempt('write', path, () => {
    mkdirSync(dirname(path), { recursive: true })
    const unfinished = `${path}.${process.pid}.tmp`
    writeFileSync(unfinished, text)
    renameSync(unfinished, path)
  })
}

/** @type {(text: string) => string} */
const sumOf = text => createHash('sha256').update(text).digest('hex')

/**
 * @template T
 * @param {string} what @param {string} path @param {() => T} work
 */
function attempt(what, path, work) {
  try {
    return work()
  } catch (error) {
    const reason = error instanceof Error ? error.message.split(',')[0] : error
    throw new Error(`Can’t ${what} ${shown(path)} (${reason})`)
  }
}

/** @param {string} path */
export const shown = path => (path.startsWith(homedir() + sep) ? `~${path.slice(homedir().length)}` : path)
