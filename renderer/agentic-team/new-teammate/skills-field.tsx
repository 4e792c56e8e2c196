/** The field for a teammate's skills: each has a name, and a text that says when to use it. */
import { Plus } from 'lucide-react'
import { useId } from 'react'
import type { Skill } from '../../../main/team/records'
import { Button, Input, Textarea } from '../../ui/kit'
import styles from './new-teammate.module.css'

interface SkillsFieldProps {
  skills: Skill[]
  onChange: (skills: Skill[]) => void
  /** The skill that the user is typing, and hasn't added yet. */
  draft: Skill
  onDraft: (draft: Skill) => void
}

export const NO_SKILL: Skill = { name: '', body: '' }

/**
 * The skills with the typed one added, if it is complete. The dialog uses it as well when it saves: a skill that was typed
 * and not added is meant, too.
 */
export function withDraft(skills: Skill[], { name, body }: Skill): Skill[] {
  const skill = { name: name.trim(), body: body.trim() }
  return skill.name && skill.body ? [...skills, skill] : skills
}

export function SkillsField({ skills, onChange, draft, onDraft }: SkillsFieldProps) {
  const id = useId()
  const skillsWithDraft = withDraft(skills, draft)
  return (
    <fieldset aria-labelledby={id} className={styles.group}>
      <span id={id} className={styles.label}>
        Skill
      </span>
      {skills.map(({ name, body }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: skills are only ever added at the end
        <p key={index} className={styles.skill}>
          <strong>{name}</strong>
          <span>{body}</span>
        </p>
      ))}
      <Input
        aria-label="Skill name"
        placeholder="Skill name"
        value={draft.name}
        onChange={event => onDraft({ ...draft, name: event.target.value })}
      />
      <Textarea
        rows={3}
        aria-label="When to use this skill"
        placeholder="When to use this skill."
        value={draft.body}
        onChange={event => onDraft({ ...draft, body: event.target.value })}
      />
      <Button
        size="sm"
        icon={Plus}
        disabled={skillsWithDraft === skills}
        onClick={() => {
          onChange(skillsWithDraft)
          onDraft(NO_SKILL)
        }}
        className={styles.start}
      >
        Add skill
      </Button>
    </fieldset>
  )
}
