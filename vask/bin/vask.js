#!/usr/bin/env node
// @ts-check
// The command line of the pack: brings the commands into the coding agents, and takes them out again.

import { parseArgs } from 'node:util'
import { install, shown, uninstall } from '../installer/install.js'
import { COMMANDS, VERSION } from '../installer/pack.js'

const HELP = `vask ${VERSION} takes a coding agent from a premise to a SPEC, and on through the build.

In the agent, in your project’s folder:
${Object.entries(COMMANDS)
  .map(([command, { does }]) => `  /vask:${command.padEnd(18)} ${does}`)
  .join('\n')}
In OpenCode they are called /vask-start and so on, in Codex $vask-start.

Here:
  vask install             brings the commands into Claude Code, or up to date
    --opencode --codex     into these agents too
    --quiet                says nothing unless it fails
  vask uninstall           takes them out of all agents
  vask --version

A command that you have changed yourself stays as it is.`

const FURTHER_AGENTS = /** @type {const} */ (['opencode', 'codex'])

/** @type {Record<string, (options: { opencode?: boolean, codex?: boolean }) => string[]>} */
const ACTIONS = {
  help: () => [HELP],
  install(options) {
    const { agents, kept } = install(FURTHER_AGENTS.filter(id => options[id]))
    return [
      ...agents.map(({ name, call }) => `${name} has the VASK commands ${VERSION}: begin with ${call}start`),
      ...kept.map(
        path =>
          `${shown(path)} has changes of yours and stays. For the new text, delete it and install again.`,
      ),
    ]
  },
  uninstall() {
    const kept = uninstall()
    return [
      'The VASK commands are removed.',
      ...kept.map(path => `${shown(path)} has changes of yours and stays.`),
    ]
  },
}

try {
  const flag = /** @type {const} */ ({ type: 'boolean' })
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { opencode: flag, codex: flag, quiet: flag, version: flag, help: flag },
  })
  const [name = 'help'] = values.help ? [] : positionals
  const action = Object.hasOwn(ACTIONS, name) ? ACTIONS[name] : undefined
  if (!action) throw new Error(`vask has no command “${name}”. See “vask help”.`)
  const lines = values.version ? [VERSION] : action(values)
  if (!values.quiet) console.log(lines.join('\n'))
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
