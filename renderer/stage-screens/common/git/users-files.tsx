/** Asks which of the files that the user has changed themselves belong to the product. The others stay in the folder, and nobody gets them. */
import type { ReactNode } from 'react'
import { counted } from '../../../ui/format'
import { Checkbox, InlineAlert } from '../../../ui/kit'
import styles from './users-files.module.css'

interface UsersFilesProps {
  files: readonly string[]
  ticked: readonly string[]
  onChange: (ticked: string[]) => void
  /** What becomes of the files that are ticked, and of the others. */
  children: ReactNode
  /** Below the files. */
  action?: ReactNode
}

export function UsersFiles({ files, ticked, onChange, children, action }: UsersFilesProps) {
  if (!files.length) return null
  return (
    <InlineAlert
      tone="info"
      title={`Your changes to ${counted(files.length, 'file')} aren’t part of the product yet`}
    >
      {children}
      <ul aria-label="Files that you have changed" className={styles.files}>
        {files.map(file => (
          <li key={file}>
            <Checkbox
              label={<code>{file}</code>}
              checked={ticked.includes(file)}
              onChange={event =>
                onChange(event.target.checked ? [...ticked, file] : ticked.filter(other => other !== file))
              }
            />
          </li>
        ))}
      </ul>
      {action}
    </InlineAlert>
  )
}
