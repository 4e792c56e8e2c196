/** The dialog that adds an AI teammate, beginning with a preset, or changes one. */
import { Bot } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useState } from 'react'
import { LONGEST } from '../../../common/limits'
import type { WorkspaceMember } from '../../../main/session/account-records'
import type { Teammate, TeammateInput, TeammatePreset } from '../../../main/team/records'
import { useAction, useApi } from '../../ui/data'
import { Button, Dialog, Field, InlineAlert, Input, RadioCard, Select, Textarea } from '../../ui/kit'
import styles from './new-teammate.module.css'
import { OwnsField } from './owns-field'
import { NO_SKILL, SkillsField, withDraft } from './skills-field'
import { ToolsField } from './tools-field'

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

interface NewTeammateDialogProps {
  members: WorkspaceMember[]
  /** The teammate to change. Null for a new one. */
  teammate: Teammate | null
  onClose: () => void
  onSaved: (name: string) => void
  onRemove: (teammate: Teammate) => void
}

export function NewTeammateDialog({ members, teammate, onClose, onSaved, onRemove }: NewTeammateDialogProps) {
  const id = useId()
  const [form, setForm] = useState<TeammateInput>(() =>
    teammate ? { ...presetFields(teammate), pairedMemberId: teammate.pairedMemberId } : BLANK,
  )
  const [skillDraft, setSkillDraft] = useState(NO_SKILL)
  const change = (more: Partial<TeammateInput>) => setForm(last => ({ ...last, ...more }))
  const { busy, error, run } = useAction<'save'>()
  const { data } = useApi('agenticTeam.presets', () => window.plovin!.agenticTeam.presets())
  const presets = data ?? []

  const isReady = Boolean(form.name.trim() && form.roleTitle.trim())
  // What the form began with: closing it asks first if anything was changed since.
  const original = teammate ?? presets.find(({ preset }) => preset === form.preset) ?? BLANK
  const isEdited =
    (['name', 'roleTitle', 'prompt'] as const).some(field => form[field] !== original[field]) ||
    form.skills.length !== original.skills.length ||
    Boolean(skillDraft.name || skillDraft.body)

  const fillInPreset = useEffectEvent(() => {
    // The user has typed something before the presets were loaded: that stays.
    if (form !== BLANK) return
    const first = presets.find(({ preset }) => preset === BLANK.preset) ?? presets[0]
    if (first) change(presetFields(first))
  })
  useEffect(() => {
    if (data) fillInPreset()
  }, [data])

  async function submit() {
    if (!isReady || busy) return
    const { roleTitle, name, prompt } = form
    const trimmed = { roleTitle: roleTitle.trim(), name: name.trim(), prompt: prompt.trim() }
    const input = { ...form, ...trimmed, skills: withDraft(form.skills, skillDraft) }

    const { agenticTeam } = window.plovin!
    const saved = await run(
      'save',
      () => (teammate ? agenticTeam.update(teammate.id, input) : agenticTeam.create(input)),
      teammate ? `Couldn’t change ${teammate.name}.` : 'Couldn’t create the teammate.',
    )
    if (saved.ok) onSaved(saved.data.name)
  }

  return (
    <Dialog
      icon={Bot}
      size="lg"
      title={teammate ? `Change ${teammate.name}` : 'New AI teammate'}
      subtitle="They own stages, pick up work and wait on you at the gate. They never approve unless you tell them to."
      busy={busy !== null}
      unsaved={isEdited}
      onClose={onClose}
      onSubmit={submit}
      footerNote="Prompt and skill are saved with the teammate."
      footer={
        <>
          {teammate && (
            <Button variant="danger" disabled={busy !== null} onClick={() => onRemove(teammate)}>
              Remove
            </Button>
          )}
          <Button disabled={busy !== null} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" loading={busy !== null} disabled={!isReady}>
            {teammate ? 'Save changes' : 'Create teammate'}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        {!teammate && (
          <div role="radiogroup" aria-labelledby={id}>
            <span id={id} className={styles.label}>
              Start from
            </span>
            <div className={styles.two}>
              {presets.map(preset => (
                <RadioCard
                  key={preset.preset}
                  name={id}
                  title={preset.label}
                  description={preset.description}
                  checked={preset.preset === form.preset}
                  onChange={() => change(presetFields(preset))}
                />
              ))}
            </div>
          </div>
        )}
        <div className={styles.two}>
          <Field label="Role title">
            <Input
              placeholder="Orchestrator"
              maxLength={LONGEST.teammateName}
              value={form.roleTitle}
              onChange={event => change({ roleTitle: event.target.value })}
            />
          </Field>
          <Field label="Name">
            <Input
              placeholder="Atlas"
              maxLength={LONGEST.teammateName}
              value={form.name}
              onChange={event => change({ name: event.target.value })}
            />
          </Field>
        </div>
        <Field label="Prompt" hint={`${form.prompt.length}/${LONGEST.teammatePrompt}`}>
          <Textarea
            rows={6}
            maxLength={LONGEST.teammatePrompt}
            value={form.prompt}
            onChange={event => change({ prompt: event.target.value })}
          />
        </Field>
        <SkillsField
          skills={form.skills}
          onChange={skills => change({ skills })}
          draft={skillDraft}
          onDraft={setSkillDraft}
        />
        <OwnsField owns={form.owns} onChange={owns => change({ owns })} />
        <ToolsField tools={form.tools} onChange={tools => change({ tools })} />
        <Field label="Pair with">
          <Select
            value={form.pairedMemberId ?? ''}
            onChange={event => change({ pairedMemberId: event.target.value || null })}
          >
            <option value="">Unassigned</option>
            {members
              .filter(({ isActive, kind }) => isActive && kind !== 'maintenance')
              .map(member => (
                <option key={member.id} value={member.id}>
                  {member.displayName.trim() || member.email}
                </option>
              ))}
          </Select>
        </Field>
      </div>
    </Dialog>
  )
}
