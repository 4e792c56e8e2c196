/** The environment variables of a product. The stored ones are only named; new values are typed as lines "NAME=value". */
import type { ReactNode } from 'react'
import { Button, Field, Textarea } from '../../../ui/kit'
import styles from './fields.module.css'
import { type EnvExample, KEEP, linesFor, type VariablesEdit } from './variables'

/** So many missing variables are named. */
const MOST_NAMED = 6

/** `editEnv` says whether the typed lines replace the stored variables or are added to them. Null: these stay as they are. */
interface VariablesFieldProps extends VariablesEdit {
  label: string
  /** The names of the variables that are set already. */
  stored: readonly string[]
  /** The repository's file with example values, as ".env.example". */
  example: EnvExample | null
  onEdit: (edit: VariablesEdit) => void
  /** Says where the variables are kept and used. */
  note: ReactNode
}

export function VariablesField({ label, stored, example, editEnv, env, onEdit, note }: VariablesFieldProps) {
  const missingNames = example?.keys.filter(name => !stored.includes(name)) ?? []
  const isExample = example !== null && env === example.text
  const isUntouched = !editEnv || (editEnv === 'merge' && !env)
  const missingText =
    missingNames.length === 1 ? 'a variable that isn’t' : `${missingNames.length} variables that aren’t`

  function editNote() {
    if (editEnv === 'merge' && stored.length > 0) {
      return 'Added to the current variables (a name already set takes the new value). '
    }
    return editEnv && isExample && `Prefilled from ${example.file}: replace its example values. `
  }

  return (
    <Field
      label={label}
      action={
        stored.length > 0 && (
          <Button
            variant="link"
            onClick={() => onEdit(editEnv ? KEEP : { editEnv: 'replace', env: example?.text ?? '' })}
          >
            {editEnv ? 'Keep the current ones' : 'Replace'}
          </Button>
        )
      }
      note={
        <>
          {editNote()}
          KEY=VALUE per line. {note}
        </>
      }
    >
      {editEnv ? (
        <Textarea
          mono
          rows={Math.min(12, Math.max(4, env.split('\n').length))}
          placeholder={'DATABASE_URL=postgres://…\nNODE_ENV=production'}
          autoComplete="off"
          spellCheck={false}
          value={env}
          onChange={event => onEdit({ editEnv, env: event.target.value })}
        />
      ) : (
        <Textarea mono readOnly rows={2} className={styles.names} value={stored.join(' · ') || 'None'} />
      )}
      {example && isUntouched && missingNames.length > 0 && (
        <p data-tone="warning" className={styles.missing}>
          {example.file} {stored.length > 0 && 'also '}lists {missingText} set:{' '}
          {missingNames.slice(0, MOST_NAMED).join(', ')}
          {missingNames.length > MOST_NAMED && '…'}{' '}
          <Button
            variant="link"
            onClick={() => onEdit({ editEnv: 'merge', env: linesFor(example, missingNames) })}
          >
            {missingNames.length === 1 ? 'Add it' : 'Add them'}
          </Button>
        </p>
      )}
    </Field>
  )
}
