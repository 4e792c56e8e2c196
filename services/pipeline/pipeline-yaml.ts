// A pipeline as a text that people keep in their repository and edit there. Parts that aren't known are left out with a
// warning; a part that can't be meant as written is an issue, named with its line.

import { isScalar, LineCounter, parseDocument, stringify, visit } from 'yaml'
import { LARGEST } from '../../common/limits'
import { isObject } from '../../common/texts'
import { isTool } from '../../common/tools'
import type { FileIssue, TemplateInput } from '../../main/session/records'
import { Refusal } from '../http/refusal'
import { type Pipeline, templateLoopOf } from './rules/pipeline-form'
import { Template } from './template-form'
import { STANDARD } from './template-store'

const VERSION = 'plovin/v1'
/** A short text can repeat itself into an endless one. */
const ALIASES = 50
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
  const lines = new LineCounter()
  const document = parseDocument(text, {
    lineCounter: lines,
    schema: 'core',
    prettyErrors: false,
    // The library compares each key with all others, which takes many seconds for a hostile file.
    uniqueKeys: false,
  })
  const lineOf = (path: Path): number | null => {
    for (let depth = path.length; depth >= 0; depth--) {
      const node = document.getIn(path.slice(0, depth), true) as { range?: [number] } | undefined
      if (node?.range) return lines.linePos(node.range[0]).line
    }
    return null
  }
  const at = (path: Path, issue: string): FileIssue => ({
    field: path.join('.') || 'file',
    issue,
    line: lineOf(path),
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

  const repeated: FileIssue[] = []
  visit(document, {
    Map(_, { items }) {
      const met = new Set<unknown>()
      for (const { key } of items) {
        if (!isScalar(key)) continue
        if (met.has(key.value) && repeated.length < MOST_ISSUES) {
          const line = key.range ? lines.linePos(key.range[0]).line : null
          repeated.push({ field: String(key.value), issue: 'is there twice', line })
        }
        met.add(key.value)
      }
    },
  })
  if (repeated.length) throw unreadable(repeated)

  let file: unknown
  try {
    file = document.toJS({ maxAliasCount: ALIASES })
  } catch {
    throw unreadable([at([], 'repeats itself too often')])
  }
  if (!isObject(file)) throw unreadable([at([], 'is not a pipeline')])
  if (file.apiVersion !== VERSION) {
    const issue = at(['apiVersion'], `only ${VERSION} can be read`)
    throw new Refusal(
      'template_version_unsupported',
      `The pipeline file has a version that can’t be read here.`,
      {
        issues: [issue],
      },
    )
  }

  const warnings: FileIssue[] = []
  const known = (path: Path, value: unknown, names: readonly string[]): Fields => {
    if (!isObject(value)) return {}
    for (const name of Object.keys(value)) {
      if (warnings.length >= MOST_ISSUES) break
      if (!names.includes(name)) warnings.push(at([...path, name], 'is not known and was left out'))
    }
    return Object.fromEntries(names.filter(name => name in value).map(name => [name, value[name]]))
  }

  known([], file, ['apiVersion', 'kind', 'metadata', 'spec'])
  const metadata = known(['metadata'], file.metadata, ['name', 'description'])
  const spec = known(['spec'], file.spec, ['kind', 'stages', 'loop'])
  if (!Array.isArray(spec.stages) || spec.stages.length === 0) {
    throw unreadable([at(['spec', 'stages'], 'required: at least one stage')])
  }
  const stages = spec.stages.map((value: unknown, index) => {
    const path = ['spec', 'stages', index]
    const stage = withDefaults(known(path, value, STAGE_FIELDS), index)
    const tools = Array.isArray(stage.tools) ? stage.tools : []
    tools.forEach((tool, place) => {
      if (!isTool(String(tool))) {
        warnings.push(at([...path, 'tools', place], `${tool} is not a known tool and was left out`))
      }
    })
    return { ...stage, tools: [...new Set(tools.filter(tool => isTool(String(tool))))] }
  })
  const read = Template.safeParse({
    name: 'Pipeline',
    ...metadata,
    ...spec,
    stages,
    ...(isObject(spec.loop) && { loop: known(['spec', 'loop'], spec.loop, LOOP_FIELDS) }),
  })
  if (read.success) return { template: read.data, warnings }
  throw unreadable(
    read.error.issues.slice(0, MOST_ISSUES).map(({ path, message }) => {
      const [first] = path
      const place = first === 'name' || first === 'description' ? 'metadata' : 'spec'
      return at([place, ...(path as Path)], message)
    }),
  )
}

/** A stage needs no more than its kind: the rest is as usual for that kind. */
function withDefaults(stage: Fields, index: number): Fields {
  const { id: _, ...usual } = STANDARD.find(({ kind }) => kind === stage.kind) ?? { id: '' }
  return { id: `${stage.kind}-${index + 1}`, ...usual, ...stage }
}

function unreadable(issues: FileIssue[]): Refusal {
  const [first] = issues
  const what = first ? `${first.field}: ${first.issue}` : 'it can’t be read'
  return new Refusal('validation_failed', `The pipeline file has a problem: ${what}`, { issues })
}
