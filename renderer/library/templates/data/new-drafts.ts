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

export const linearDraft = (like: PipelineTemplate | undefined) =>
  newDraft('Untitled template', '', like?.stages ?? [])

export function loopDraft(like: PipelineTemplate | undefined): TemplateDraft {
  const stages = like?.stages ?? []
  const loop = (like && loopOf(like)) ?? defaultLoopFor(stages)
  return newDraft('Untitled loop', 'Loops back after every production release', stages, loop)
}

export const copyOf = (draft: TemplateDraft) =>
  newDraft(`${nameOf(draft)} copy`, draft.description, draft.stages, loopOf(draft))

export const TEMPLATE_FILES =
  '.yaml,.yml,.json,application/yaml,application/x-yaml,text/yaml,application/json'

interface Imported {
  /** None when the file couldn't be read. */
  draft: TemplateDraft | null
  notice: Notice
}

export async function importTemplate(file: File, taken: readonly string[]): Promise<Imported> {
  const refused = (why: string): Imported => ({
    draft: null,
    notice: { tone: 'danger', text: `Couldn’t import ${file.name}: ${why}` },
  })
  if (file.size > LARGEST.pipelineFile) {
    return refused(
      `The file is larger than ${LARGEST.pipelineFile / 1024} KB. A template file is much smaller than that.`,
    )
  }
  const text = await file.text().catch(() => '')

  const imported = (draft: TemplateDraft, nameInFile: string, toCheck: string): Imported => {
    const name = nameInFile.trim()
    const renamed = name && draft.name !== name.slice(0, TEMPLATE_NAME_MAX).trimEnd()
    const what = `Imported ${file.name}${renamed ? ` as “${draft.name}” (the name was taken)` : ''}.`
    return {
      draft,
      notice: toCheck
        ? { tone: 'warning', text: `${what} ${toCheck}.` }
        : { tone: 'success', text: `${what} Review it, then save.` },
    }
  }

  if (templateFileReader(file.name, text) === 'json') {
    const read = parseTemplateFile(text)
    if (!read.ok) return refused(read.error)
    const { draft, dropped } = read
    return imported(
      { ...draft, name: importedName(draft.name, taken) },
      draft.name,
      dropped.length ? `Left out tools this workspace doesn’t have: ${dropped.join(', ')}` : '',
    )
  }
  const answer = await ask(() => window.plovin!.templates.importYaml(text), 'The file couldn’t be read.')
  if (!answer.ok) return refused(answer.error.message)
  const { input, warnings } = answer.data
  return imported(
    draftFromImport(input, taken),
    input.name ?? '',
    warnings.length ? `Check before saving: ${importWarningsText(warnings)}` : '',
  )
}
