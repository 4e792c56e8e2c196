// For the tests of what support may read: a project that its user has shared, and whoever asks for its files.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { gitProject } from '../../../git/for-tests'
import type { SupportArgs, SupportCall } from '../tool'
import { codeTools } from './tools'

export function sharedProject() {
  const project = gitProject()
  setShell(fakeShell(join(project.folder, 'user-data')))
  /** Another folder of the same user. */
  const elsewhere = join(project.folder, 'elsewhere')
  mkdirSync(elsewhere)
  const call: SupportCall = {
    signal: new AbortController().signal,
    isProjectAllowed: id => id === 'p1',
    allowedProjects: () => [{ projectId: 'p1', name: 'Shop', root: '~/Plovin/shop' }],
  }
  /** As support reads it. A refusal is its code and message. */
  const ask = async (name: string, args: SupportArgs = {}, projectId = 'p1'): Promise<string> => {
    const tool = codeTools().find(each => each.name === `code_${name}`)!
    try {
      const blocks = await tool.run({ projectId, ...args }, call)
      return blocks.map(block => (block.type === 'text' ? block.text : '')).join('')
    } catch (error) {
      const { code, message } = error as { code: string; message: string }
      return `${code}: ${message}`
    }
  }
  return {
    ...project,
    elsewhere,
    writeElsewhere(name: string, content: string, mode?: number) {
      writeFileSync(join(elsewhere, name), content, { mode })
      return join(elsewhere, name)
    },
    ask,
    json: async (name: string, args?: SupportArgs) => JSON.parse(await ask(name, args)),
  }
}

export type SharedProject = ReturnType<typeof sharedProject>
