/** What a teammate knows how to do, and when to use it. */
import { Plus } from 'lucide-react'
import { useId, useState } from 'react'
import type { Skill } from '../../../main/team/records'
import { Button, Input, Textarea } from '../../ui/kit'
import styles from './new-teammate.module.css'

export interface SkillsFieldProps {
  skills: Skill[]
  onChange: (skills: Skill[]) => void
}

const NONE: Skill = { name: '', body: '' }

export function SkillsField({ skills, onChange }: SkillsFieldProps) {
  const id = useId()
  const [draft, setDraft] = useState(NONE)
  const skill = { name: draft.name.trim(), body: draft.body.trim() }
  return (
    <fieldset aria-labelledby={id} className={styles.group}>
      <span id={id} className={styles.label}>
        Skill
      </span>
      {skills.map(({ name, body }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are only ever added at the end
        <p key={index} className={styles.skill}>
          <strong>{name}</strong>
          <span>{body}</span>
        </p>
      ))}
      <Input
        aria-label="Skill name"
        placeholder="Skill name"
        value={draft.name}
        onChange={event => setDraft({ ...draft, name: event.target.value })}
      />
      <Textarea
        rows={3}
        aria-label="When to use this skill"
        placeholder="When to use this skill."
        value={draft.body}
        onChange={event => setDraft({ ...draft, body: event.target.value })}
      />
      <Button
        size="sm"
        icon={Plus}
        disabled={!skill.name || !skill.body}
        onClick={() => {
          onChange([...skills, skill])
          setDraft(NONE)
        }}
        className={styles.start}
      >
        Add skill
      </Button>
    </fieldset>
  )
}
