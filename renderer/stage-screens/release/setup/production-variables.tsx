/** The variables that only production has. Their names are shown, what is stored in them never is. */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage10View } from '../../../../main/stages/release/records'
import { counted, OS } from '../../../ui/format'
import { Button, Field, Textarea } from '../../../ui/kit'
import styles from './setup.module.css'

interface ProductionVariablesProps {
  view: Stage10View['variables']
  /** Names that this dialog takes away. */
  removed: readonly string[]
  onRemove: (name: string) => void
  /** New ones, as lines. */
  value: string
  onChange: (lines: string) => void
  /** Where they go. */
  note: ReactNode
}

export function ProductionVariables(props: ProductionVariablesProps) {
  const { view, removed, onRemove, value, onChange, note } = props
  const own = view?.own.filter(name => !removed.includes(name)) ?? []
  const { inherited = [], changes = [] } = view ?? {}
  const where = own.length ? 'the ones above (a name already set takes the new value)' : 'production’s'
  return (
    <div className={styles.variables}>
      <Field
        label="Production variables"
        note={`KEY=VALUE per line, added to ${where} and kept encrypted (${OS.keychain}). A name set here wins over the test environment’s — a production database, a production OAuth client. ${note}`}
      >
        {own.length > 0 && (
          <ul aria-label="Production variables set" className={styles.names}>
            {own.map(name => (
              <li key={name}>
                <code>{name}</code>
                <Button
                  size="sm"
                  variant="ghost"
                  icon={X}
                  aria-label={`Remove ${name}`}
                  onClick={() => onRemove(name)}
                />
              </li>
            ))}
          </ul>
        )}
        <Textarea
          mono
          rows={Math.min(8, Math.max(3, value.split('\n').length))}
          placeholder={'DATABASE_URL=mongodb://…/app-prod\nPLOVIN_OAUTH_CLIENT_ID=…'}
          autoComplete="off"
          spellCheck={false}
          value={value}
          onChange={event => onChange(event.target.value)}
        />
      </Field>
      {inherited.length > 0 && (
        <div className={styles.inherited}>
          Also from the test environment: {counted(inherited.length, 'variable')}
          {changes.length ? ', adapted:' : ', as they are.'}
          {changes.length > 0 && (
            <ul aria-label="How the test environment’s variables are adapted">
              {changes.map(change => (
                <li key={change}>{change}</li>
              ))}
            </ul>
          )}
        </div>
      )}
    </div>
  )
}
