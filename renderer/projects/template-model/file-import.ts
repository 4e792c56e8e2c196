/**
 * Templates from files. JSON templates are read here, everything else by the pipeline service; either way the result is a
 * new draft with ids of its own, and nothing is stored until it is saved.
 */
import { givenText, jsonIn } from '../../../common/json'
import { PHASE_DEFAULT_ATTEMPTS } from '../../../common/pipelines'
import { GATE_MODES, STAGE_KINDS } from '../../../common/stage-kinds'
import { validMode } from '../../../common/stage-modes'
import type {
  FileIssue,
  StageKind,
  TemplateInput,
  TemplateLoop,
  TemplateStage,
} from '../../../main/session/records'
import type { TemplateDraft } from './draft'
import { newDraft } from './draft-edits'
import { defaultLoopFor, type FailureRule, newPhaseId, normalizeLoop, pause } from './loop'
import { newStage, TOOL_IDS } from './stage-catalog'

type Json = Record<string, unknown>
const isObject = (value: unknown): value is Json => typeof value === 'object' && value !== null

/** Some files hold the template in `data`, as the service answers it. */
const templateIn = (file: unknown) => (isObject(file) && 'data' in file ? file.data : file)

/** Who reads the file: "json" is `parseTemplateFile`, "api" the service. */
export function templateFileReader(fileName: string, text: string): 'json' | 'api' {
  const file = /\.json$/i.test(fileName.trim()) ? jsonIn(text) : undefined
  if (file === undefined) return 'api'
  const versioned = [file, templateIn(file)].some(part => isObject(part) && 'apiVersion' in part)
  return versioned ? 'api' : 'json'
}

export type ParsedTemplate =
  | {
      ok: true
      draft: TemplateDraft /** Tools that the file names and the catalog doesn't know. */
      dropped: string[]
    }
  | { ok: false; error: string }

const UNNAMED = 'Imported template'

export function parseTemplateFile(text: string): ParsedTemplate {
  const file = jsonIn(text)
  if (file === undefined) return { ok: false, error: 'The file isn’t valid JSON.' }
  const template = templateIn(file)
  if (!isObject(template) || !Array.isArray(template.stages)) {
    return { ok: false, error: 'Expected a template with a "stages" list.' }
  }

  const fileIds = new Map<string, string>()
  const dropped = new Set<string>()
  const stages: TemplateStage[] = []
  for (const [index, entry] of template.stages.entries()) {
    const item: Json = isObject(entry) ? entry : {}
    if (!STAGE_KINDS.some(kind => kind === item.kind)) {
      const kinds = STAGE_KINDS.join(', ')
      return {
        ok: false,
        error: `Stage ${index + 1} has an unknown kind “${item.kind ?? ''}”. Use one of: ${kinds}.`,
      }
    }
    const stage = readStage(item, item.kind as StageKind, dropped)
    stages.push(stage)
    if (typeof item.id === 'string' && item.id) fileIds.set(item.id, stage.id)
  }
  const loop = template.kind === 'loop' ? importedLoop(template.loop, fileIds, stages) : null
  const draft = newDraft(givenText(template.name) || UNNAMED, givenText(template.description), stages, loop)
  return { ok: true, draft, dropped: [...dropped] }
}

/** Whatever the file leaves out, or says in a way that can't be, is as usual for the kind. */
function readStage(item: Json, kind: StageKind, dropped: Set<string>): TemplateStage {
  const usual = newStage(kind)
  const tools = Array.isArray(item.tools) ? new Set(item.tools.map(String)) : null
  for (const tool of tools ?? []) {
    if (!TOOL_IDS.has(tool)) dropped.add(tool)
  }
  const attempts = Number(item.maxAttempts)
  return {
    ...usual,
    name: givenText(item.name) || usual.name,
    artifactName: typeof item.artifactName === 'string' ? item.artifactName.trim() : usual.artifactName,
    tools: tools ? [...tools].filter(tool => TOOL_IDS.has(tool)) : usual.tools,
    gate: GATE_MODES.find(gate => gate === item.gate) ?? usual.gate,
    maxAttempts: [1, 2, 3].includes(attempts) ? attempts : usual.maxAttempts,
    mode: validMode(kind, item.mode),
  }
}

/** `fileIds` leads from the file's own ids to the stages. */
export function importedLoop(
  raw: unknown,
  fileIds: ReadonlyMap<string, string>,
  stages: readonly TemplateStage[],
): TemplateLoop {
  const usual = defaultLoopFor(stages)
  if (!isObject(raw) || !Array.isArray(raw.phases) || !raw.phases.length || !stages.length) return usual
  const stageId = (id: unknown) => (typeof id === 'string' && fileIds.get(id)) || null
  const stageIds = (ids: unknown) => (Array.isArray(ids) ? ids.flatMap(id => stageId(id) ?? []) : [])

  const readRule = (rule: unknown): FailureRule => {
    const { action, returnToStageId, maxAttempts }: Json = isObject(rule) ? rule : {}
    if (action === 'continue') return { ...pause, action }
    if (action !== 'return') return { ...pause }
    return {
      action,
      returnToStageId: stageId(returnToStageId),
      maxAttempts: Number(maxAttempts) || PHASE_DEFAULT_ATTEMPTS,
    }
  }
  return normalizeLoop(
    {
      reentryStageId: stageId(raw.reentryStageId) ?? usual.reentryStageId,
      trigger: raw.trigger === 'manual' ? 'manual' : 'production_approval',
      carryOver: raw.carryOver === 'none' ? 'none' : 'approved_artifacts',
      firstIterationStageIds: Array.isArray(raw.firstIterationStageIds)
        ? stageIds(raw.firstIterationStageIds)
        : undefined,
      phases: raw.phases.map((entry: unknown, index) => {
        const phase: Json = isObject(entry) ? entry : {}
        return {
          id: newPhaseId(),
          name: givenText(phase.name) || `Phase ${index + 1}`,
          stageIds: stageIds(phase.stageIds),
          onFailure: readRule(phase.onFailure),
        }
      }),
    },
    stages,
  )
}

/** Names of templates are cut to this, what is added to them included. */
export const TEMPLATE_NAME_MAX = 80
const MOST_NUMBERED = 999

/** The name, or the first variation of it that no other template has. */
export function importedName(name: string, takenNames: readonly string[]): string {
  const base = name.trim() || UNNAMED
  const taken = new Set(takenNames.map(other => other.trim().toLowerCase()))
  const withEnd = (end: string) => base.slice(0, TEMPLATE_NAME_MAX - end.length).trimEnd() + end
  const ends = ['', ' (imported)']
  for (let number = 2; number <= MOST_NUMBERED; number++) ends.push(` (imported ${number})`)
  return (
    ends.map(withEnd).find(candidate => !taken.has(candidate.toLowerCase())) ??
    withEnd(` (imported ${Date.now()})`)
  )
}

/** From what the service has read. */
export function draftFromImport(input: Partial<TemplateInput>, takenNames: readonly string[]): TemplateDraft {
  const stages = (input.stages ?? []).map(stage => ({
    ...stage,
    tools: [...(stage.tools ?? [])],
    mode: validMode(stage.kind, stage.mode),
  }))
  const loop = (input.kind === 'loop' && input.loop) || null
  return newDraft(importedName(input.name ?? '', takenNames), input.description ?? '', stages, loop)
}

export function warningText({ field, line, issue }: FileIssue): string {
  if (field) return `${field}${line == null ? '' : ` (line ${line})`}: ${issue}`
  return line == null ? issue : `Line ${line}: ${issue}`
}

export function importWarningsText(warnings: readonly FileIssue[]): string {
  const shown = warnings.slice(0, 4).map(warningText)
  const more = warnings.length - shown.length
  return [...shown, ...(more ? [`and ${more} more`] : [])].join('; ')
}
