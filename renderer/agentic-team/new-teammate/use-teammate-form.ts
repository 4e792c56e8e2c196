/** What is entered in the dialog for an AI teammate. A new one begins with the first preset, once they are loaded. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Teammate, TeammateInput, TeammatePreset } from '../../../main/team/records'
import { useApi } from '../../ui/data'
import { NO_SKILL, withDraft } from './skills-field'

/** The form until the presets are loaded. */
const BLANK: TeammateInput = {
  preset: 'orchestrator',
  roleTitle: '',
  name: '',
  prompt: '',
  skills: [],
  owns: 'all',
  tools: [],
  pairedMemberId: null,
}

type PresetFields = Omit<TeammatePreset, 'label' | 'description'>

/** Takes only these fields out of a preset or a teammate. */
const presetFields = ({ preset, roleTitle, name, prompt, skills, owns, tools }: PresetFields) => ({
  preset,
  roleTitle,
  name,
  prompt,
  skills,
  owns,
  tools,
})

/** `teammate` is the one to change, or null for a new one. */
export function useTeammateForm(teammate: Teammate | null) {
  const [form, setForm] = useState<TeammateInput>(() =>
    teammate ? { ...presetFields(teammate), pairedMemberId: teammate.pairedMemberId } : BLANK,
  )
  const change = (more: Partial<TeammateInput>) => setForm(last => ({ ...last, ...more }))
  const [skillDraft, setSkillDraft] = useState(NO_SKILL)

  const { data } = useApi('agenticTeam.presets', () => window.plovin!.agenticTeam.presets())
  const presets = data ?? []
  const fillInPreset = useEffectEvent(() => {
    // The user has typed something before the presets were loaded: that stays.
    if (form !== BLANK) return
    const first = presets.find(({ preset }) => preset === BLANK.preset) ?? presets[0]
    if (first) change(presetFields(first))
  })
  useEffect(() => {
    if (data) fillInPreset()
  }, [data])

  const original = teammate ?? presets.find(({ preset }) => preset === form.preset) ?? BLANK
  return {
    form,
    change,
    skillDraft,
    setSkillDraft,
    presets,
    applyPreset: (preset: TeammatePreset) => change(presetFields(preset)),
    isComplete: Boolean(form.name.trim() && form.roleTitle.trim()),
    /** Whether something was typed that would be lost. */
    isEdited:
      (['name', 'roleTitle', 'prompt'] as const).some(field => form[field] !== original[field]) ||
      form.skills.length !== original.skills.length ||
      Boolean(skillDraft.name || skillDraft.body),
    /** The teammate as it is saved. */
    input: (): TeammateInput => ({
      ...form,
      roleTitle: form.roleTitle.trim(),
      name: form.name.trim(),
      prompt: form.prompt.trim(),
      skills: withDraft(form.skills, skillDraft),
    }),
  }
}
