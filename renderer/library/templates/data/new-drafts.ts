/** Where new templates come from: the default one's stages, or a file. */
import { LARGEST } from '../../../../common/limits'
import type { PipelineTemplate } from '../../../../main/session/records'
import {
  defaultLoopFor,
  draftFromImport,
  importedName,
  importWarningsText,
  newDraft,
  parseTemplateFile,
  TEMPLATE_NAME_MAX,
  type TemplateDraft,
  templateFileReader,
} from '../../../projects/template-model'
import { ask } from '../../../ui/data'
import type { Notice } from './editing'
import { loopOf, nameOf } from './words'

export const emptyDraft = () => newDraft('Untitled template', '', [])

/** A new template with the stages of an existing one, if there is one. */
export const linearDraft = (example: PipelineTemplate | undefined) =>
  newDraft('Untitled template', '', example?.stages ?? [])

/** A new loop with the stages of an existing template, if there is one. Where that doesn't loop, its stages get the usual loop. */
export function loopDraft(example: PipelineTemplate | undefined): TemplateDraft {
  const stages = example?.stages ?? []
  const loop = (example && loopOf(example)) ?? defaultLoopFor(stages)
  return newDraft('Untitled loop', 'Loops back after every production release', stages, loop)
}

export const copyOf = (draft: TemplateDraft) =>
  newDraft(`${nameOf(draft)} copy`, draft.description, draft.stages, loopOf(draft))

export const TEMPLATE_FILES =
  '.yaml,.yml,.json,application/yaml,application/x-yaml,text/yaml,application/json'

export interface ImportedTemplate {
  /** Null when the file couldn't be read. */
  draft: TemplateDraft | null
  notice: Notice
}

export async function importTemplate(file: File, takenNames: readonly string[]): Promise<ImportedTemplate> {
  const refused = (why: string): ImportedTemplate => ({
    draft: null,
    notice: { tone: 'danger', text: `Couldn’t import ${file.name}: ${why}` },
  })
  if (file.size > LARGEST.pipelineFile) {
    return refused(
      `The file is larger than ${LARGEST.pipelineFile / 1024} KB. A template file is much smaller than that.`,
    )
  }

  const text = await file.text().catch(() => '')
  if (templateFileReader(file.name, text) === 'json') {
    const read = parseTemplateFile(text)
    if (!read.ok) return refused(read.error)
    const { draft, dropped } = read
    const renamedDraft = { ...draft, name: importedName(draft.name, takenNames) }
    const warning = dropped.length ? `Left out tools this workspace doesn’t have: ${dropped.join(', ')}` : ''
    return { draft: renamedDraft, notice: importNotice(file, renamedDraft, draft.name, warning) }
  }

  const answer = await ask(() => window.plovin!.templates.importYaml(text), 'The file couldn’t be read.')
  if (!answer.ok) return refused(answer.error.message)
  const { input, warnings } = answer.data
  const draft = draftFromImport(input, takenNames)
  const warning = warnings.length ? `Check before saving: ${importWarningsText(warnings)}` : ''
  return { draft, notice: importNotice(file, draft, input.name ?? '', warning) }
}

/** Says that the file was imported, under which name if that had to be changed, and what to look at. */
function importNotice(file: File, draft: TemplateDraft, nameInFile: string, warning: string): Notice {
  const name = nameInFile.trim()
  const isRenamed = name !== '' && draft.name !== name.slice(0, TEMPLATE_NAME_MAX).trimEnd()
  const result = isRenamed
    ? `Imported ${file.name} as “${draft.name}” (the name was taken).`
    : `Imported ${file.name}.`
  if (warning) return { tone: 'warning', text: `${result} ${warning}.` }
  return { tone: 'success', text: `${result} Review it, then save.` }
}
