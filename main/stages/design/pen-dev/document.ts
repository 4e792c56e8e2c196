// Reads, writes and compares the texts of design files. Each is JSON with a list of nodes and the variables, one of which names the
// project that the design belongs to.

import { createHash } from 'node:crypto'
import { isObject } from '../../common/text'

/** The version of Pen.dev's format in documents that are made here. */
const FORMAT_VERSION = '2.20'

/** The variable with the project's id. Scripts look at it first, so that none changes another project's design. */
const MARKER = 'plovin-project'

interface PenDocument {
  version?: unknown
  themes?: unknown
  imports?: unknown
  children: unknown[]
  variables?: Record<string, unknown>
  fileToken?: unknown
}

/** The parts of a document that Pen.dev's scripts can read. */
export interface ShownDocument {
  children: unknown[]
  variables?: Record<string, unknown> | null
  themes?: unknown
}

const render = (document: object): string => `${JSON.stringify(document, null, 2)}\n`

export const digestOfText = (text: string): string => createHash('sha256').update(text).digest('hex')

/** Null: the text is no design. */
export function parsePen(text: string | null): PenDocument | null {
  if (!text) return null
  const value = orNull(() => JSON.parse(text))
  return Array.isArray(value?.children) ? value : null
}

/** Has the document name the project. A text that does so already stays the same to the letter. Null: the text is no document. */
export function withMarker(text: string, projectId: string): string | null {
  const document = parsePen(text)
  if (!document) return null
  const variables = isObject(document.variables) ? document.variables : {}
  const marker = variables[MARKER]
  if (isObject(marker) && marker.value === projectId) return text
  const marked = { ...variables, [MARKER]: { type: 'string', value: projectId } }
  return orNull(() => render({ ...document, variables: marked }))
}

/** Null when `work` throws, as for a text that is no JSON, or a document that is nested too deeply to be written. */
function orNull<T>(work: () => T): T | null {
  try {
    return work()
  } catch {
    return null
  }
}

export const newDocument = (projectId: string): string =>
  render({
    version: FORMAT_VERSION,
    children: [],
    variables: { [MARKER]: { type: 'string', value: projectId } },
  })

/** Whether both have the same nodes and variables. Their versions, themes and white space don't count. */
export function sameDocument(one: string | null, other: string | null): boolean {
  if (one === other) return parsePen(one) !== null
  const first = parsePen(one)
  const second = parsePen(other)
  return first !== null && second !== null && orNull(() => contentOf(first) === contentOf(second)) === true
}

const contentOf = ({ children, variables = {} }: PenDocument) => JSON.stringify([children, variables])

/** Whether both files hold the same, including what only Pen.dev itself reads. White space doesn't count. */
export function isSameFile(one: string, other: string): boolean {
  if (one === other) return true
  const headerOf = (text: string) => {
    const { version, themes = {}, imports, fileToken } = parsePen(text) ?? {}
    return JSON.stringify([version, themes, imports, fileToken])
  }
  return headerOf(one) === headerOf(other) && sameDocument(one, other)
}

/** The text of a file with what Pen.dev shows. What its scripts can't read, as the imports, is taken over from the present `file`. */
export function documentText({ children, variables, themes }: ShownDocument, file: string | null): string {
  const { version = FORMAT_VERSION, imports, fileToken } = parsePen(file) ?? {}
  return render({
    version,
    ...(isObject(themes) && Object.keys(themes).length > 0 && { themes }),
    ...(imports !== undefined && { imports }),
    children,
    variables: variables ?? {},
    ...(fileToken !== undefined && { fileToken }),
  })
}
