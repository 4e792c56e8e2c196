// OpenCode mixes the user's own settings into those of a turn. They could give an agent what its stage denies, take tools away
// from it, or start programs that get the turn's keys. So OpenCode is shown another folder of settings, which holds no more than
// the turn needs.

import { copyFile, mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { opencodeFolder } from '../../integrations'

const VASK_COMMAND = /^vask-.*\.md$/
const PLUGIN_LIBRARY = '@opencode-ai/plugin'

/** Variables that lead OpenCode to other settings. One stays: on Windows it names the shell that commands need. */
const STEERS_OPENCODE = /^OPENCODE_(?!GIT_BASH_PATH$)/

/** Writes the settings into `folder`, which belongs to the turn, and answers the environment that leads OpenCode there. */
export async function withoutOwnSettings(env: Env, folder: string): Promise<Env> {
  const settings = join(folder, 'settings')
  const openCodeFolder = join(settings, 'opencode')
  await mkdir(join(openCodeFolder, 'commands'), { recursive: true })
  await bringCommands(opencodeFolder(env), openCodeFolder)
  await bringInstructions(opencodeFolder(env), openCodeFolder)
  await bringNoPlugins(openCodeFolder)
  await linkOthers(env.XDG_CONFIG_HOME || join(homedir(), '.config'), settings)
  return {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !STEERS_OPENCODE.test(name))),
    XDG_CONFIG_HOME: settings,
    // OpenCode looks for settings in the home folder as well. This changes it for OpenCode alone, not for the commands that it runs.
    OPENCODE_TEST_HOME: folder,
  }
}

async function bringCommands(from: string, to: string): Promise<void> {
  const files = await readdir(join(from, 'commands')).catch(() => [])
  for (const file of files.filter(name => VASK_COMMAND.test(name))) {
    await copyFile(join(from, 'commands', file), join(to, 'commands', file))
  }
}

/** Copies the instructions that the user has written for every agent. Like OpenCode itself, it takes the first file that exists. */
async function bringInstructions(from: string, to: string): Promise<void> {
  for (const file of [join(from, 'AGENTS.md'), join(homedir(), '.claude', 'CLAUDE.md')]) {
    const isThere = await copyFile(file, join(to, 'AGENTS.md')).then(
      () => true,
      () => false,
    )
    if (isThere) return
  }
}

/** Makes OpenCode believe that its library for plugins is installed. Otherwise each turn would download it, for no plugin at all. */
async function bringNoPlugins(openCodeFolder: string): Promise<void> {
  await mkdir(join(openCodeFolder, 'node_modules'), { recursive: true })
  const lock = { packages: { '': { dependencies: { [PLUGIN_LIBRARY]: '*' } } } }
  await writeFile(join(openCodeFolder, 'package-lock.json'), JSON.stringify(lock), { mode: 0o600 })
}

/** Git and other programs that the agent runs look for their settings in the same place, so they find links to them. */
async function linkOthers(from: string, to: string): Promise<void> {
  for (const name of await readdir(from).catch(() => [])) {
    if (name !== 'opencode') await symlink(join(from, name), join(to, name), 'junction').catch(() => {})
  }
}
