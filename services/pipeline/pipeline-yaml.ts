// A pipeline as a text that people keep in their repository and edit there. Parts that aren't known are left out with a
// warning. Parts that can't be meant as written are issues: the file is refused, and each issue names its line.

import { type Document, isScalar, LineCounter, parseDocument, stringify, visit } from 'yaml'
import { LARGEST } from '../../common/limits'
import { isObject } from '../../common/texts'
import { isTool } from '../../common/tools'
import type { FileIssue, TemplateInput } from '../../main/session/records'
import { Refusal } from '../http/refusal'
import { type Pipeline, templateLoopOf } from './rules/pipeline-form'
import { Template } from './template-form'
import { STANDARD } from './template-store'

const VERSION = 'plovin/v1'
/** How often parts of the file may be repeated by reference: a short text could stand for an endless one. */
const MOST_ALIASES = 50
/** Nobody reads more of them, and each costs a search through the file. */
const MOST_ISSUES = 100

export interface ReadPipeline {
  template: TemplateInput
  warnings: FileIssue[]
}

export function writePipelineFile(about: { name: string; description: string }, pipeline: Pipeline): string {
  const stages = pipeline.stages.map(({ mode, ...stage }) => (mode ? { ...stage, mode } : stage))
  const loop = templateLoopOf(pipeline)
  return stringify(
    {
      apiVersion: VERSION,
      kind: 'Pipeline',
      metadata: { name: about.name, description: about.description },
      spec: { kind: pipeline.kind, stages, ...(loop && { loop }) },
    },
    { lineWidth: 0, aliasDuplicateObjects: false },
  )
}

type Path = (string | number)[]
type Fields = Record<string, unknown>

const STAGE_FIELDS = ['id', 'kind', 'name', 'artifactName', 'tools', 'gate', 'maxAttempts', 'mode']
const LOOP_FIELDS = ['reentryStageId', 'trigger', 'carryOver', 'firstIterationStageIds', 'phases']

/** Refuses a file that isn't a pipeline, with every issue in it. */
export function readPipelineFile(text: string): ReadPipeline {
  if (text.length > LARGEST.pipelineFile) {
    throw unreadable([{ field: 'file', issue: 'is too long', line: null }])
  }
  const { file, issueAt } = parseFile(text)
  if (!isObject(file)) throw unreadable([issueAt([], 'is not a pipeline')])
  if (file.apiVersion !== VERSION) {
    throw new Refusal(
      'template_version_unsupported',
      'The pipeline file has a version that can’t be read here.',
      { issues: [issueAt(['apiVersion'], `only ${VERSION} can be read`)] },
    )
  }

  const warnings: FileIssue[] = []
  /** The fields of `value` that have one of the names. Each other field gets a warning. */
  const knownFields = (path: Path, value: unknown, names: readonly string[]): Fields => {
    if (!isObject(value)) return {}
    for (const name of Object.keys(value)) {
      if (warnings.length >= MOST_ISSUES) break
      if (!names.includes(name)) warnings.push(issueAt([...path, name], 'is not known and was left out'))
    }
    return Object.fromEntries(names.filter(name => name in value).map(name => [name, value[name]]))
  }

  // Only for the warnings: what is in these fields is read below.
  knownFields([], file, ['apiVersion', 'kind', 'metadata', 'spec'])
  const metadata = knownFields(['metadata'], file.metadata, ['name', 'description'])
  const spec = knownFields(['spec'], file.spec, ['kind', 'stages', 'loop'])
  if (!Array.isArray(spec.stages) || spec.stages.length === 0) {
    throw unreadable([issueAt(['spec', 'stages'], 'required: at least one stage')])
  }

  const stages = spec.stages.map((value: unknown, index) => {
    const path = ['spec', 'stages', index]
    const stage = withDefaults(knownFields(path, value, STAGE_FIELDS), index)
    const tools = Array.isArray(stage.tools) ? stage.tools : []
    tools.forEach((tool, toolIndex) => {
      if (!isTool(String(tool))) {
        warnings.push(issueAt([...path, 'tools', toolIndex], `${tool} is not a known tool and was left out`))
      }
    })
    return { ...stage, tools: [...new Set(tools.filter(tool => isTool(String(tool))))] }
  })

  const parsed = Template.safeParse({
    name: 'Pipeline',
    ...metadata,
    ...spec,
    stages,
    ...(isObject(spec.loop) && { loop: knownFields(['spec', 'loop'], spec.loop, LOOP_FIELDS) }),
  })
  if (parsed.success) return { template: parsed.data, warnings }
  throw unreadable(
    parsed.error.issues.slice(0, MOST_ISSUES).map(({ path, message }) => {
      const [field] = path
      const part = field === 'name' || field === 'description' ? 'metadata' : 'spec'
      return issueAt([part, ...(path as Path)], message)
    }),
  )
}

/** Reads the YAML. `issueAt` makes an issue that names a field of the file and its line. */
function parseFile(text: string) {
  const lines = new LineCounter()
  const document = parseDocument(text, {
    lineCounter: lines,
    schema: 'core',
    prettyErrors: false,
    // The library compares each key with all others, which takes many seconds for a hostile file.
    uniqueKeys: false,
  })
  if (document.errors.length) {
    throw unreadable(
      document.errors.slice(0, MOST_ISSUES).map(error => ({
        field: 'file',
        issue: error.message,
        line: lines.linePos(error.pos[0]).line,
      })),
    )
  }
  const repeatedKeys = findRepeatedKeys(document, lines)
  if (repeatedKeys.length) throw unreadable(repeatedKeys)

  /** The line of a field. One that is missing has that of the nearest part around it. */
  const lineOf = (path: Path): number | null => {
    for (let depth = path.length; depth >= 0; depth--) {
      // With `true` it answers the node itself, which knows its place in the text, and not the node's value.
      const node = document.getIn(path.slice(0, depth), true) as { range?: [number] } | undefined
      if (node?.range) return lines.linePos(node.range[0]).line
    }
    return null
  }
  const issueAt = (path: Path, issue: string): FileIssue => ({
    field: path.join('.') || 'file',
    issue,
    line: lineOf(path),
  })

  try {
    const file: unknown = document.toJS({ maxAliasCount: MOST_ALIASES })
    return { file, issueAt }
  } catch {
    throw unreadable([issueAt([], 'repeats itself too often')])
  }
}

function findRepeatedKeys(document: Document, lines: LineCounter): FileIssue[] {
  const issues: FileIssue[] = []
  visit(document, {
    Map(_, { items }) {
      const earlierKeys = new Set<unknown>()
      for (const { key } of items) {
        if (!isScalar(key)) continue
        if (earlierKeys.has(key.value) && issues.length < MOST_ISSUES) {
          const line = key.range ? lines.linePos(key.range[0]).line : null
          issues.push({ field: String(key.value), issue: 'is there twice', line })
        }
        earlierKeys.add(key.value)
      }
    },
  })
  return issues
}

/** A stage needs no more than its kind: the rest is as usual for that kind. */
function withDefaults(stage: Fields, index: number): Fields {
  const { id: _, ...usual } = STANDARD.find(({ kind }) => kind === stage.kind) ?? { id: '' }
  return { id: `${stage.kind}-${index + 1}`, ...usual, ...stage }
}

function unreadable(issues: FileIssue[]): Refusal {
  const [first] = issues
  const problem = first ? `${first.field}: ${first.issue}` : 'it can’t be read'
  return new Refusal('validation_failed', `The pipeline file has a problem: ${problem}`, { issues })
}
