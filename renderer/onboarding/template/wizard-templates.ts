/** The templates that the welcome's steps choose from and go by. */
import { useMemo } from 'react'
import type { PipelineTemplate, TemplateStage } from '../../../main/session/records'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { useApi } from '../../ui/data'
import { counted } from '../../ui/format'

/** The key of the answer in the cache. Other screens use it, too: what one of them has loaded or changed, all show. */
export const TEMPLATES_KEY = 'templates.list'

export const NOT_LOADED = 'Couldn’t load the templates.'

export function useWizardTemplates() {
  const { data, loading, error, errorCode, reload } = useApi(
    TEMPLATES_KEY,
    () => window.plovin!.templates.list(),
    [],
    { failure: NOT_LOADED },
  )
  /** False for an earlier service, which stores no templates: every project gets the built-in one. */
  const supported = errorCode !== 'templates_unsupported'
  const all = useMemo(() => (supported ? (data ?? []) : [BUILT_IN_STANDARD]), [supported, data])
  /** Those that a project can be made from, the one for most people first. */
  const published = useMemo(
    () =>
      all.filter(({ status }) => status === 'published').toSorted((one, other) => rank(other) - rank(one)),
    [all],
  )
  return { published, all, supported, loading, error: supported ? error : null, reload }
}

export const isStandard = ({ builtIn, builtInKey }: PipelineTemplate) =>
  builtIn && (builtInKey ?? 'standard') === 'standard'

/** Standard MVP before the other built-in ones, and those before the workspace's own. */
const rank = (template: PipelineTemplate) =>
  4 * Number(isStandard(template)) + 2 * Number(template.builtIn) + Number(template.isDefault)

/**
 * The template with this id, as long as it is published; else the workspace's default, or the first one. Null where there is none at
 * all.
 */
export const pickTemplate = (
  { published }: { published: readonly PipelineTemplate[] },
  id: string | null,
): PipelineTemplate | null =>
  published.find(template => template.id === id) ??
  published.find(({ isDefault }) => isDefault) ??
  published[0] ??
  null

/** "10 stages · 12 tools" */
export const templateSummary = (stages: readonly TemplateStage[]) =>
  `${counted(stages.length, 'stage')} · ${counted(new Set(stages.flatMap(({ tools }) => tools)).size, 'tool')}`
