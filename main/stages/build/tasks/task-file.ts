// Reads a task file as agents write it. Its front matter looks like YAML and often isn't: "title: Fix: sign-in".

import { posix } from 'node:path'
import { oneLine } from '../../common/text'
import { normalizeId, TASK_FILE } from './ids'
import type { TaskFile } from './records'

const LONGEST_TITLE = 200
const LONGEST_FIELD = 80

/** The first line, "---", and the fields between it and the next line that begins so. */
export const FRONT_MATTER = /^(---\r?\n)((?:[^\n]*\n)*?)(?=---)/

const unquote = (value: string) =>
  value
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2')
    .trim()

/** The fields of the front matter: each a text, or a list that may stand in one line or below its key. Null: there is none. */
function frontmatter(text: string): Map<string, string | string[]> | null {
  const block = FRONT_MATTER.exec(text)?.[2]
  if (block === undefined) return null
  const fields = new Map<string, string | string[]>()
  /** The list of the last key. Null: its value stands in its own line. */
  let list: string[] | null = null
  for (const line of block.split(/\r?\n/)) {
    const item = /^\s*-\s+(.*)$/.exec(line)?.[1]
    if (item !== undefined) {
      list?.push(unquote(item))
      continue
    }
    const [, key, afterColon = ''] = /^([A-Za-z_][\w-]*):(.*)$/.exec(line) ?? []
    if (!key) continue
    const value = afterColon.trim()
    const inlineItems = /^\[(.*)\]$/.exec(value)?.[1]?.split(',').map(unquote).filter(Boolean)
    list = value ? null : []
    fields.set(key, list ?? inlineItems ?? unquote(value))
  }
  return fields
}

/** Null when the task has no usable number or title. `file` is its path, whose name may have the number. */
export function parseTask(text: string, file: string): TaskFile | null {
  const fields = frontmatter(text)
  const textOf = (key: string, longest = LONGEST_FIELD) => oneLine(fields?.get(key), longest) || null
  const vaskId = normalizeId(textOf('id') ?? TASK_FILE.exec(posix.basename(file))?.[1])
  const title = textOf('title', LONGEST_TITLE) ?? oneLine(headingOf(text), LONGEST_TITLE)
  if (!vaskId || !title) return null

  const dependsOn = fields?.get('depends_on') ?? []
  const dependencies = typeof dependsOn === 'string' ? dependsOn.split(',') : dependsOn
  return {
    vaskId,
    title,
    feature: textOf('feature'),
    area: textOf('area'),
    priority: textOf('priority'),
    estimate: textOf('estimate'),
    dependsOn: dependencies.map(normalizeId).filter(id => id !== null && id !== vaskId) as string[],
    file,
    vaskStatus: textOf('status'),
  }
}

/** The first heading without the task's number: "Sign in" for "# 012 — Sign in" */
const headingOf = (text: string): string =>
  /^#[^\S\n]+(.*)$/m.exec(text.replace(FRONT_MATTER, ''))?.[1]?.replace(/^\d+\s*[-–—]\s*/, '') ?? ''
