/**
 * Templates from files. Those in JSON are read here, and by the pipeline service those in YAML or in its own form of JSON. Either
 * way the result is a new draft with ids of its own, and nothing is stored until it is saved.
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
import { defaultLoopFor, type FailureRule, type LoopPhase, newPhaseId, normalizeLoop, pause } from './loop'
import { newStage, TOOL_IDS } from './stage-catalog'

type Json = Record<string, unknown>
const isObject = (value: unknown): value is Json => typeof value === 'object' && value !== null

/** Some files hold the template in `data`, as the service answers it. */
const templateIn = (file: unknown) => (isObject(file) && 'data' in file ? file.data : file)

/**
 * Who reads the file: "json" is `parseTemplateFile`, "api" the service. That reads YAML, and JSON in its own format, which names a
 * version.
 */
export function templateFileReader(fileName: string, text: string): 'json' | 'api' {
  const file = /\.json$/i.test(fileName.trim()) ? jsonIn(text) : undefined
  if (file === undefined) return 'api'
  const hasVersion = [file, templateIn(file)].some(part => isObject(part) && 'apiVersion' in part)
  return hasVersion ? 'api' : 'json'
}

type ParsedTemplate =
  | {
      ok: true
      draft: TemplateDraft
      /** Tools that the file names and the catalog doesn't know. */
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

  // From the ids in the file to those that the stages get here.
  const fileIds = new Map<string, string>()
  const dropped = new Set<string>()
  const stages: TemplateStage[] = []
  for (const [index, entry] of template.stages.entries()) {
    const fileStage: Json = isObject(entry) ? entry : {}
    if (!STAGE_KINDS.some(kind => kind === fileStage.kind)) {
      const kinds = STAGE_KINDS.join(', ')
      return {
        ok: false,
        error: `Stage ${index + 1} has an unknown kind “${fileStage.kind ?? ''}”. Use one of: ${kinds}.`,
      }
    }
    const stage = readStage(fileStage, fileStage.kind as StageKind, dropped)
    stages.push(stage)
    if (typeof fileStage.id === 'string' && fileStage.id) fileIds.set(fileStage.id, stage.id)
  }

  const loop = template.kind === 'loop' ? importedLoop(template.loop, fileIds, stages) : null
  const draft = newDraft(givenText(template.name) || UNNAMED, givenText(template.description), stages, loop)
  return { ok: true, draft, dropped: [...dropped] }
}

/** What the file leaves out, or gives an impossible value, gets the kind's default. Unknown tools are added to `dropped`. */
function readStage(fileStage: Json, kind: StageKind, dropped: Set<string>): TemplateStage {
  const defaults = newStage(kind)
  const tools = Array.isArray(fileStage.tools) ? new Set(fileStage.tools.map(String)) : null
  for (const tool of tools ?? []) {
    if (!TOOL_IDS.has(tool)) dropped.add(tool)
  }
  const attempts = Number(fileStage.maxAttempts)

  return {
    ...defaults,
    name: givenText(fileStage.name) || defaults.name,
    artifactName:
      typeof fileStage.artifactName === 'string' ? fileStage.artifactName.trim() : defaults.artifactName,
    tools: tools ? [...tools].filter(tool => TOOL_IDS.has(tool)) : defaults.tools,
    gate: GATE_MODES.find(gate => gate === fileStage.gate) ?? defaults.gate,
    maxAttempts: [1, 2, 3].includes(attempts) ? attempts : defaults.maxAttempts,
    mode: validMode(kind, fileStage.mode),
  }
}

/** The loop that a file describes, or the usual one for the stages. `fileIds` leads from the file's ids to the stages' own. */
function importedLoop(
  fileLoop: unknown,
  fileIds: ReadonlyMap<string, string>,
  stages: readonly TemplateStage[],
): TemplateLoop {
  const defaultLoop = defaultLoopFor(stages)
  if (!stages.length || !isObject(fileLoop)) return defaultLoop
  if (!Array.isArray(fileLoop.phases) || !fileLoop.phases.length) return defaultLoop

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
  const readPhase = (entry: unknown, index: number): LoopPhase => {
    const phase: Json = isObject(entry) ? entry : {}
    return {
      id: newPhaseId(),
      name: givenText(phase.name) || `Phase ${index + 1}`,
      stageIds: stageIds(phase.stageIds),
      onFailure: readRule(phase.onFailure),
    }
  }

  const loop: TemplateLoop = {
    reentryStageId: stageId(fileLoop.reentryStageId) ?? defaultLoop.reentryStageId,
    trigger: fileLoop.trigger === 'manual' ? 'manual' : 'production_approval',
    carryOver: fileLoop.carryOver === 'none' ? 'none' : 'approved_artifacts',
    firstIterationStageIds: Array.isArray(fileLoop.firstIterationStageIds)
      ? stageIds(fileLoop.firstIterationStageIds)
      : undefined,
    phases: fileLoop.phases.map(readPhase),
  }
  return normalizeLoop(loop, stages)
}

/** In characters. A longer name is cut, so that there is room for an ending such as " (imported)", too. */
export const TEMPLATE_NAME_MAX = 80
/** After so many templates of one name, the ending has the time in place of a number. */
const MOST_NUMBERED = 999

/** The name as it is, or with the first ending that makes it unique: "Web app (imported 2)" */
export function importedName(name: string, takenNames: readonly string[]): string {
  const base = name.trim() || UNNAMED
  const lowerTakenNames = new Set(takenNames.map(other => other.trim().toLowerCase()))
  const withEnding = (ending: string) => base.slice(0, TEMPLATE_NAME_MAX - ending.length).trimEnd() + ending

  const endings = ['', ' (imported)']
  for (let number = 2; number <= MOST_NUMBERED; number++) endings.push(` (imported ${number})`)
  const freeName = endings.map(withEnding).find(candidate => !lowerTakenNames.has(candidate.toLowerCase()))
  return freeName ?? withEnding(` (imported ${Date.now()})`)
}

/** A draft of the template that the service has read from a file. */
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
  if (line == null) return field ? `${field}: ${issue}` : issue
  return field ? `${field} (line ${line}): ${issue}` : `Line ${line}: ${issue}`
}

const MOST_WARNINGS = 4

export function importWarningsText(warnings: readonly FileIssue[]): string {
  const texts = warnings.slice(0, MOST_WARNINGS).map(warningText)
  const hiddenCount = warnings.length - texts.length
  if (hiddenCount) texts.push(`and ${hiddenCount} more`)
  return texts.join('; ')
}
