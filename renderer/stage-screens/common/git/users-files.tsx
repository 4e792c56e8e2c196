/** Asks which of the files that the user has changed themselves belong to the product. The others stay in the folder, and nobody gets them. */
import type { ReactNode } from 'react'
import type { UsersFile } from '../../../../common/own-work'
import { counted } from '../../../ui/format'
import { Checkbox, InlineAlert } from '../../../ui/kit'
import styles from './users-files.module.css'

interface UsersFilesProps {
  files: readonly UsersFile[]
  ticked: readonly string[]
  onChange: (ticked: string[]) => void
  /** What becomes of the files that are ticked, and of the others. */
  children: ReactNode
  /** Below the files. */
  action?: ReactNode
}

export function UsersFiles({ files, ticked, onChange, children, action }: UsersFilesProps) {
  const asked = files.filter(({ asks, belongs }) => asks || belongs)
  const others = files.filter(file => !asked.includes(file))
  const ticks = { ticked, onChange }
  const actions = action && <div className={styles.action}>{action}</div>
  if (!asked.length) {
    return (
      <LeftOut files={others} {...ticks} action={actions}>
        {children}
      </LeftOut>
    )
  }
  return (
    <InlineAlert
      tone="info"
      title={`Your changes to ${counted(asked.length, 'file')} aren’t part of the product yet`}
    >
      {children}
      <Ticks label="Files that you have changed" files={asked} {...ticks} />
      <LeftOut files={others} {...ticks} />
      {actions}
    </InlineAlert>
  )
}

interface TicksProps extends Pick<UsersFilesProps, 'files' | 'ticked' | 'onChange'> {
  label: string
}

const Ticks = ({ label, files, ticked, onChange }: TicksProps) => (
  <ul aria-label={label} className={styles.files}>
    {files.map(({ path, isUnsure, isKey }) => (
      <li key={path}>
        <Checkbox
          label={
            <>
              <code>{path}</code>
              {isUnsure && ' · perhaps written by a command of the agent'}
              {isKey && ' · a private key, which nobody else may get'}
            </>
          }
          checked={ticked.includes(path)}
          disabled={isKey}
          onChange={event =>
            onChange(event.target.checked ? [...ticked, path] : ticked.filter(other => other !== path))
          }
        />
      </li>
    ))}
  </ul>
)

/** The files that nobody has to be asked for again. Whoever has changed their mind finds them here. */
function LeftOut({
  files,
  children,
  action,
  ...ticks
}: Omit<TicksProps, 'label'> & Partial<Pick<UsersFilesProps, 'children' | 'action'>>) {
  if (!files.length) return null
  return (
    <details className={styles.leftOut}>
      <summary>
        {files.length} of your changed files stay{files.length === 1 && 's'} out
      </summary>
      {children}
      <Ticks label="Files that stay out" files={files} {...ticks} />
      {action}
    </details>
  )
}
