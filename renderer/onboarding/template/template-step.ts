/** What the user makes of the step "template", and how it reaches the workspace. */
import { useMemo, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { PipelineTemplate, StageKind, TemplateInput, TemplateStage } from '../../../main/session/records'
import { withSaved } from '../../library/templates/data/templates'
import { ask, NO_ANSWER_FROM_APP, readApiCache, useApi, useDraft, writeApiCache } from '../../ui/data'
import {
  CUSTOM,
  DESCRIPTION_IN_TEMPLATES,
  defaultGate,
  freeName,
  LEAN,
  type Preset,
  presetStages,
  sameName,
} from './presets'
import { pickTemplate, TEMPLATES_KEY, useWizardTemplates } from './wizard-templates'

type TemplateChoice = { kind: 'template'; id: string } | { kind: Preset }

const NONE: TemplateStage[] = []

export function useTemplateStep(
  templateId: string | null,
  canManage: boolean,
  onNext: (templateId: string | null) => void,
) {
  const templates = useWizardTemplates()
  const { published, all, supported, loading } = templates
  const mayChange = canManage && supported
  const isFirstProject = useIsFirstProject()
  const [choice, setChoice] = useState<TemplateChoice | null>(null)
  const [picked, setPicked] = useState<readonly StageKind[]>([])
  /** Null until the user has touched it. */
  const [pause, setPause] = useState<boolean | null>(null)
  const [makeDefault, setMakeDefault] = useState<boolean | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** What was stored for a preset and couldn't be published: the next try goes on with it. */
  const [begun, setBegun] = useDraft<Partial<Record<Preset, PipelineTemplate>> | null>(
    'welcome.templates',
    null,
  )

  const offersLean =
    mayChange &&
    !all.some(
      ({ id, name, status }) =>
        sameName(name, LEAN.name) && (status === 'published' || id !== begun?.lean?.id),
    )
  const template = choice?.kind === 'template' ? published.find(({ id }) => id === choice.id) : undefined
  const isThere =
    template || (choice?.kind === 'custom' && mayChange) || (choice?.kind === 'lean' && offersLean)
  if (!isThere && !loading && published.length) {
    // What can't be had any more makes way for what has come of it, or for the usual one.
    const instead = choice?.kind === 'lean' ? begun?.lean?.id : templateId
    setChoice({ kind: 'template', id: pickTemplate(templates, instead ?? null)!.id })
  }

  const preset = choice && choice.kind !== 'template' ? choice.kind : null
  const stages = useMemo(
    () => (preset ? presetStages(preset, picked, published) : (template?.stages ?? NONE)),
    [preset, picked, template, published],
  )
  const allApproval = stages.length > 0 && stages.every(({ gate }) => gate === 'approval')
  const pauses = pause ?? allApproval
  const isDefault = template?.isDefault ?? false
  const becomesDefault = makeDefault ?? isFirstProject

  function choose(next: TemplateChoice) {
    setChoice(next)
    setPause(null)
    setError(null)
  }
  const toggle = (kind: StageKind) =>
    setPicked(picked.includes(kind) ? picked.filter(other => other !== kind) : [...picked, kind])

  const finalStages = () =>
    pauses === allApproval
      ? stages
      : stages.map(stage => ({ ...stage, gate: pauses ? ('approval' as const) : defaultGate(stage.kind) }))

  async function next() {
    if (!mayChange || !(template || preset)) return onNext(template?.id ?? templateId)
    setBusy(true)
    setError(null)
    const saved = template ? await change(template) : await publish(preset!)
    setBusy(false)
    if (saved.ok) return onNext(saved.data.id)
    const { code, message } = saved.error
    if (code !== 'precondition_failed') return setError(message)
    templates.reload()
    setError(
      `${template?.name ?? 'The template'} was saved by someone else meanwhile. Here is the new version: “Continue” uses it.`,
    )
  }

  async function change(template: PipelineTemplate): Promise<Result<PipelineTemplate>> {
    const isNewDefault = becomesDefault && !isDefault
    if (pauses === allApproval && !isNewDefault) return { ok: true, data: template }
    const { id, version, name, description, kind, loop } = template
    return store(() =>
      window.plovin!.templates.update(id, version, {
        name,
        description: description ?? '',
        kind,
        loop,
        isDefault: isDefault || isNewDefault,
        stages: finalStages(),
      }),
    )
  }

  async function publish(preset: Preset): Promise<Result<PipelineTemplate>> {
    const bridge = window.plovin!.templates
    const left = all.find(({ id }) => id === begun?.[preset]?.id) ?? begun?.[preset]
    const input: TemplateInput = {
      name: preset === 'lean' ? LEAN.name : (left?.name ?? freeName(CUSTOM.name, all)),
      description: DESCRIPTION_IN_TEMPLATES[preset],
      isDefault: false,
      kind: 'linear',
      loop: null,
      stages: finalStages(),
    }
    let made = left && (await store(() => bridge.update(left.id, left.version, input)))
    // A colleague has deleted it, or there was none.
    if (!made || (!made.ok && made.error.code === 'not_found')) made = await store(() => bridge.create(input))
    if (!made.ok) return made
    const { id, version } = made.data
    setBegun({ ...begun, [preset]: made.data })

    const published = await store(() => bridge.publish(id, version))
    if (!published.ok) {
      const message = `${input.name} was saved as a draft but couldn’t be published: ${published.error.message}`
      return { ok: false, error: { ...published.error, message } }
    }
    setBegun(null)
    // Whether or not it becomes the default, it is there for the projects to come.
    if (becomesDefault) {
      await store(() => bridge.update(id, published.data.version, { ...input, isDefault: true }))
    }
    return published
  }

  /** The steps to come see at once what was saved here. */
  async function store(save: () => Promise<Result<PipelineTemplate>>) {
    const saved = await ask(save, NO_ANSWER_FROM_APP)
    if (saved.ok) writeApiCache(TEMPLATES_KEY, withSaved(readList(), saved.data))
    return saved
  }
  const readList = () => readApiCache<PipelineTemplate[]>(TEMPLATES_KEY) ?? all

  return {
    templates,
    mayChange,
    offersLean,
    choice,
    choose,
    stages,
    busy,
    error,
    dismiss: () => setError(null),
    name: template?.name ?? (preset === 'lean' ? LEAN.name : CUSTOM.name),
    pick: preset === 'custom' ? { picked, toggle } : undefined,
    pause: { on: pauses, change: setPause },
    asDefault: { already: isDefault, on: isDefault || becomesDefault, change: setMakeDefault },
    next,
  }
}

/** Only who sets up a workspace decides for everybody without having asked for it. */
function useIsFirstProject(): boolean {
  const { data } = useApi('projects.list', () => window.plovin!.pipeline.listProjects())
  return data?.length === 0
}
