// OpenCode mixes the user's own settings into those of a turn, and answers with yes whatever they would have it ask. They could
// give a stage's agent what the stage denies, take its tools away, or start programs with the turn's keys. So it finds a folder
// of settings that holds no more than the turn needs.

import { copyFile, mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { opencodeFolder } from '../../integrations'

const VASK_COMMAND = /^vask-.*\.md$/
const PLUGIN_LIBRARY = '@opencode-ai/plugin'

/** Where else it would find settings. On Windows commands need the shell that is named there. */
const STEERS_OPENCODE = /^OPENCODE_(?!GIT_BASH_PATH$)/

/** `folder` is the turn's own. */
export async function withoutOwnSettings(env: Env, folder: string): Promise<Env> {
  const settings = join(folder, 'settings')
  const own = join(settings, 'opencode')
  await mkdir(join(own, 'commands'), { recursive: true })
  await bringCommands(opencodeFolder(env), own)
  await bringInstructions(opencodeFolder(env), own)
  await bringNoPlugins(own)
  await linkOthers(env.XDG_CONFIG_HOME || join(homedir(), '.config'), settings)
  return {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !STEERS_OPENCODE.test(name))),
    XDG_CONFIG_HOME: settings,
    // OpenCode looks for settings in the home folder as well. What it runs still has the user's.
    OPENCODE_TEST_HOME: folder,
  }
}

async function bringCommands(from: string, to: string): Promise<void> {
  const files = await readdir(join(from, 'commands')).catch(() => [])
  for (const file of files.filter(name => VASK_COMMAND.test(name))) {
    await copyFile(join(from, 'commands', file), join(to, 'commands', file))
  }
}

/** What the user tells every agent: the first that there is, as OpenCode has it. */
async function bringInstructions(from: string, to: string): Promise<void> {
  for (const file of [join(from, 'AGENTS.md'), join(homedir(), '.claude', 'CLAUDE.md')]) {
    const isThere = await copyFile(file, join(to, 'AGENTS.md')).then(
      () => true,
      () => false,
    )
    if (isThere) return
  }
}

/** Otherwise it would download the library for plugins into each new folder, and a turn has none. */
async function bringNoPlugins(own: string): Promise<void> {
  await mkdir(join(own, 'node_modules'), { recursive: true })
  const lock = { packages: { '': { dependencies: { [PLUGIN_LIBRARY]: '*' } } } }
  await writeFile(join(own, 'package-lock.json'), JSON.stringify(lock), { mode: 0o600 })
}

/** Git and other programs that the agent runs have theirs there. */
async function linkOthers(from: string, to: string): Promise<void> {
  for (const name of await readdir(from).catch(() => [])) {
    if (name !== 'opencode') await symlink(join(from, name), join(to, name), 'junction').catch(() => {})
  }
}
