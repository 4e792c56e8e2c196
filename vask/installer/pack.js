// @ts-check
// The texts of this pack, in the form that an agent takes. Each command is whole in itself: an agent that runs
// without a person to ask may not read files outside the project.

import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)))

/** @type {string} */
export const VERSION = JSON.parse(read('package.json')).version

/**
 * What people read where their agent offers the command, and whether it may search the web without asking them.
 * @typedef {{ does: string, takes: string, searches?: boolean }} Command
 */

/** @type {Record<string, Command>} */
export const COMMANDS = {
  start: {
    does: 'From a premise, through a few questions, to .vask/specs/brainstorm.md',
    takes: 'what you want to build, in a sentence or two',
    searches: true,
  },
  spec: {
    does: 'From the brainstorm, through what is still open, to .vask/specs/SPEC.md',
    takes: 'anything to add',
    searches: true,
  },
  plan: {
    does: 'Writes the feature specs and the tasks of the next phase, or of what you name',
    takes: 'a phase or a feature',
  },
  build: {
    does: 'Builds and tests the next task, or the one you name',
    takes: 'a task or a feature',
  },
}

const TEMPLATE = 'feature-template.md'

/**
 * What belongs into an agent's folder.
 * @param {import('./agents.js').Agent} agent
 */
export function filesFor(agent) {
  const files = Object.entries(COMMANDS).flatMap(([command, about]) => {
    const text = frontMatter(command, about) + commandText(command, agent)
    return agent.commandFiles(command).map(file => ({ path: join(agent.folder, file), text }))
  })
  if (agent.references) {
    files.push({ path: join(agent.folder, agent.references, TEMPLATE), text: read(`references/${TEMPLATE}`) })
  }
  return files
}

/**
 * Agents offer the commands to people and don't start them by themselves.
 * @param {string} command @param {Command} about
 */
const frontMatter = (command, { does, takes, searches }) => `---
name: vask-${command}
description: ${does}
argument-hint: ${takes}
disable-model-invocation: true
${searches ? 'allowed-tools: WebSearch, WebFetch\n' : ''}---

`

/** @type {(command: string, agent: import('./agents.js').Agent) => string} */
function commandText(command, { call, fillsArguments }) {
  const written = fillsArguments ? '$ARGUMENTS' : `(what the person wrote after ${call}${command})`
  return read(`commands/${command}.md`)
    .replace('{{feature-template}}', () => read(`references/${TEMPLATE}`).trim())
    .replaceAll('/vask:', () => call)
    .replaceAll('$ARGUMENTS', () => written)
}

/** @param {string} file */
function read(file) {
  return readFileSync(join(ROOT, file), 'utf8')
}
