/** What the user chooses in the welcome's step "template", and what goes on with it. */
import { useMemo, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { PipelineTemplate, StageKind, TemplateStage } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { CUSTOM, defaultGate, hasSameName, LEAN, type Preset, presetStages } from './presets'
import { useTemplateSaving } from './saving'
import { pickTemplate, useWizardTemplates } from './wizard-templates'

/** One of the workspace's templates, or a preset that becomes one with “Continue”. */
type TemplateChoice = { kind: 'template'; id: string } | { kind: Preset }

const NO_STAGES: TemplateStage[] = []

/** `templateId` is what the user has chosen on an earlier visit. `onNext` gets what they have chosen now. */
export function useTemplateStep(
  templateId: string | null,
  canManage: boolean,
  onNext: (templateId: string | null) => void,
) {
  const templates = useWizardTemplates()
  const { published, all, supported, loading } = templates
  const canChange = canManage && supported
  const { drafts, updateTemplate, publishPreset } = useTemplateSaving(all)
  const isFirstProject = useIsFirstProject()

  const [choice, setChoice] = useState<TemplateChoice | null>(null)
  const [pickedKinds, setPickedKinds] = useState<readonly StageKind[]>([])
  /** How the user has set the two switches. Null until they have touched them. */
  const [pausesWanted, setPausesWanted] = useState<boolean | null>(null)
  const [defaultWanted, setDefaultWanted] = useState<boolean | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [error, setError] = useState<string | null>(null)

  // A draft that an earlier try has left is no reason to hide the preset: it will become that template.
  const hasLean = all.some(
    ({ id, name, status }) =>
      hasSameName(name, LEAN.name) && (status === 'published' || id !== drafts?.lean?.id),
  )
  const offersLean = canChange && !hasLean
  const template = choice?.kind === 'template' ? published.find(({ id }) => id === choice.id) : undefined
  const isChoiceThere =
    template || (choice?.kind === 'custom' && canChange) || (choice?.kind === 'lean' && offersLean)
  if (!isChoiceThere && !loading && published.length) {
    // The lean preset is gone once it has become a template: then that one is chosen.
    const replacementId = choice?.kind === 'lean' ? drafts?.lean?.id : templateId
    setChoice({ kind: 'template', id: pickTemplate(templates, replacementId ?? null)!.id })
  }

  const preset = choice && choice.kind !== 'template' ? choice.kind : null
  const stages = useMemo(
    () => (preset ? presetStages(preset, pickedKinds, published) : (template?.stages ?? NO_STAGES)),
    [preset, pickedKinds, template, published],
  )
  const pausesAlready = stages.length > 0 && stages.every(({ gate }) => gate === 'approval')
  const pauses = pausesWanted ?? pausesAlready
  const isDefaultAlready = template?.isDefault ?? false
  const becomesDefault = defaultWanted ?? isFirstProject

  function choose(newChoice: TemplateChoice) {
    setChoice(newChoice)
    setPausesWanted(null)
    setError(null)
  }
  function togglePicked(kind: StageKind) {
    const isPicked = pickedKinds.includes(kind)
    setPickedKinds(isPicked ? pickedKinds.filter(picked => picked !== kind) : [...pickedKinds, kind])
  }

  /** The stages with the gates that the switch asks for. */
  function finalStages(): TemplateStage[] {
    if (pauses === pausesAlready) return stages
    return stages.map(stage => ({ ...stage, gate: pauses ? 'approval' : defaultGate(stage.kind) }))
  }

  async function saveChoice(chosen: PipelineTemplate | Preset): Promise<Result<PipelineTemplate>> {
    if (typeof chosen === 'string') {
      return publishPreset(chosen, { stages: finalStages(), isDefault: becomesDefault })
    }
    const isUnchanged = pauses === pausesAlready && (isDefaultAlready || !becomesDefault)
    if (isUnchanged) return { ok: true, data: chosen }
    return updateTemplate(chosen, { stages: finalStages(), isDefault: isDefaultAlready || becomesDefault })
  }

  async function next() {
    const chosen = template ?? preset
    if (!canChange || !chosen) return onNext(template?.id ?? templateId)

    setSaving(true)
    setError(null)
    const saved = await saveChoice(chosen)
    setSaving(false)
    if (saved.ok) return onNext(saved.data.id)

    const { code, message } = saved.error
    if (code !== 'precondition_failed') return setError(message)
    templates.reload()
    setError(
      `${template?.name ?? 'The template'} was saved by someone else meanwhile. Here is the new version: “Continue” uses it.`,
    )
  }

  return {
    templates,
    canChange,
    offersLean,
    choice,
    choose,
    stages,
    isSaving,
    error,
    dismissError: () => setError(null),
    name: template?.name ?? (preset === 'lean' ? LEAN.name : CUSTOM.name),
    /** For the preset whose stages the user picks. */
    picking: preset === 'custom' ? { pickedKinds, toggle: togglePicked } : undefined,
    pauseSwitch: { isOn: pauses, change: setPausesWanted },
    defaultSwitch: {
      isOn: isDefaultAlready || becomesDefault,
      /** The workspace has one default, which only another template can take the place of. */
      isFixed: isDefaultAlready,
      change: setDefaultWanted,
    },
    next,
  }
}

/**
 * Before there is a project, whoever sets the workspace up chooses its default along with their own template. Later it would
 * change the default for colleagues, and is only done when the user asks for it.
 */
function useIsFirstProject(): boolean {
  const { data } = useApi('projects.list', () => window.plovin!.pipeline.listProjects())
  return data?.length === 0
}
