// The text of a design file: JSON with a list of nodes and the variables, one of which names the project.

import { createHash } from 'node:crypto'
import { isObject } from '../../common/text'

/** The version of Pen.dev's format in documents that are made here. */
const VERSION = '2.20'

/** Marks a document as a project's, so that no script changes another's. */
const MARKER = 'plovin-project'

interface PenDocument {
  version?: unknown
  themes?: unknown
  imports?: unknown
  children: unknown[]
  variables?: Record<string, unknown>
  fileToken?: unknown
}

/** What Pen.dev itself gives of a document. */
export interface ShownDocument {
  children: unknown[]
  variables?: Record<string, unknown> | null
  themes?: unknown
}

const render = (document: object): string => `${JSON.stringify(document, null, 2)}\n`

/** As it is, to the letter. */
export const digestOfText = (text: string): string => createHash('sha256').update(text).digest('hex')

export function parsePen(text: string | null): PenDocument | null {
  if (!text) return null
  const value = attempt(() => JSON.parse(text))
  return Array.isArray(value?.children) ? value : null
}

/** Null when the text is no document. One that names the project already stays as it is, to the letter. */
export function withMarker(text: string, projectId: string): string | null {
  const document = parsePen(text)
  if (!document) return null
  const variables = isObject(document.variables) ? document.variables : {}
  const marker = variables[MARKER]
  if (isObject(marker) && marker.value === projectId) return text
  const marked = { ...variables, [MARKER]: { type: 'string', value: projectId } }
  return attempt(() => render({ ...document, variables: marked }))
}

/** Null for what is no JSON, and for what is nested too deeply to be written as such. */
function attempt<T>(work: () => T): T | null {
  try {
    return work()
  } catch {
    return null
  }
}

export const newDocument = (projectId: string): string =>
  render({ version: VERSION, children: [], variables: { [MARKER]: { type: 'string', value: projectId } } })

/** Versions, themes and the way it is written don't count. */
export function sameDocument(one: string | null, other: string | null): boolean {
  if (one === other) return parsePen(one) !== null
  const first = parsePen(one)
  const second = parsePen(other)
  return first !== null && second !== null && attempt(() => contentOf(first) === contentOf(second)) === true
}

const contentOf = ({ children, variables = {} }: PenDocument) => JSON.stringify([children, variables])

/** All that Pen.dev keeps in a file is the same, however it is written. */
export function sameFile(one: string, other: string): boolean {
  if (one === other) return true
  const [first, second] = [one, other].map(text => {
    const { version, themes = {}, imports, fileToken } = parsePen(text) ?? {}
    return JSON.stringify([version, themes, imports, fileToken])
  })
  return first === second && sameDocument(one, other)
}

/** The text of a file that holds what Pen.dev shows; what it doesn't tell comes from the file. */
export function documentText({ children, variables, themes }: ShownDocument, file: string | null): string {
  const { version = VERSION, imports, fileToken } = parsePen(file) ?? {}
  return render({
    version,
    ...(isObject(themes) && Object.keys(themes).length > 0 && { themes }),
    ...(imports !== undefined && { imports }),
    children,
    variables: variables ?? {},
    ...(fileToken !== undefined && { fileToken }),
  })
}
