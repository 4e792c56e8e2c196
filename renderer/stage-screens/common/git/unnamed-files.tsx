/** Names the files that changed while the agent worked, and that may not be its own work alone. The user may have saved them. */
import { useState } from 'react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { Failure } from '../../../../main/core/result'
import { counted } from '../../../ui/format'
import { Button, InlineAlert } from '../../../ui/kit'
import styles from './users-files.module.css'

export interface UnnamedFilesProps {
  view: Pick<StageView, 'approves'>
  /** Takes a file out of what is approved. Answers why that wasn’t possible, or null. */
  leaveOut?: (files: readonly string[]) => Promise<Failure | null>
}

export function UnnamedFiles({ view: { approves }, leaveOut }: UnnamedFilesProps) {
  const [refusal, setRefusal] = useState<string | null>(null)
  const files = [...new Set(approves?.ownCommits?.flatMap(commit => commit.files ?? []))]
  if (!files.length) return null
  return (
    <InlineAlert tone="info" title={`${counted(files.length, 'file')} changed while the agent worked`}>
      Most likely its commands wrote {files.length === 1 ? 'it' : 'them'}. What you saved yourself meanwhile
      is merged as well{leaveOut && ', unless you leave it out. The branch’s history keeps it even then'}.
      <ul aria-label="Files that the agent doesn’t name" className={styles.files}>
        {files.map(file => (
          <li key={file}>
            <code>{file}</code>{' '}
            {leaveOut && (
              <Button
                variant="link"
                aria-label={`Leave out ${file}`}
                onClick={async () => setRefusal((await leaveOut([file]))?.message ?? null)}
              >
                Leave out
              </Button>
            )}
          </li>
        ))}
      </ul>
      {refusal && <p role="alert">{refusal}</p>}
    </InlineAlert>
  )
}
