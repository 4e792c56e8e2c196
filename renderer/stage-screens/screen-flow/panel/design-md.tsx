/** DESIGN.md, which the agent writes with the screens: as a document that can be commented on, or as its source text. */
import { useState } from 'react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { Button } from '../../../ui/kit'
import { CommentableMarkdown } from '../../common'
import shared from '../stage04-screen.module.css'
import styles from './design-md.module.css'
import { splitFrontMatter } from './front-matter'

interface DesignMdProps {
  view: Stage04View
  changeRequest: ChangeRequest | null
}

/**
 * Both hooks run before the early return, although there may be no document yet. React needs the
 * same hooks in the same order on each render, so moving them below it would break once DESIGN.md
 * arrives.
 */
export function DesignMd({ view: { designMd, artifacts }, changeRequest }: DesignMdProps) {
  // Without an artifact, the head shows the path alone, with neither version nor approval.
  const artifact = artifacts['DESIGN.md'] ?? null
  const comments = useComments(artifact)
  const [asSource, setAsSource] = useState(false)
  if (!designMd) return <p className={shared.empty}>DESIGN.md is written with the screens.</p>
  // Only the preview uses the two parts: the front matter folded away, and the body as the text to
  // comment on. The source view shows `designMd` whole. The front matter is null when there is
  // none, and then the fold is left out.
  const { frontMatter, body } = splitFrontMatter(designMd)
  return (
    <div className={styles.document}>
      <header className={styles.head}>
        <code>
          .vask/specs/DESIGN.md
          {artifact && ` · v${artifact.currentVersion}`}
          {artifact?.approval === 'approved' && ' · approved'}
        </code>
        <Button size="sm" variant="ghost" aria-pressed={asSource} onClick={() => setAsSource(!asSource)}>
          {asSource ? 'Show preview' : 'Show source'}
        </Button>
      </header>
      {asSource ? (
        <pre className={styles.source}>{designMd}</pre>
      ) : (
        <>
          {frontMatter !== null && (
            <details className={styles.tokens}>
              <summary>Design tokens (front matter)</summary>
              <pre className={styles.source}>{frontMatter}</pre>
            </details>
          )}
          <CommentableMarkdown
            artifact={artifact}
            source={body}
            comments={comments}
            changeRequest={changeRequest}
          />
        </>
      )}
    </div>
  )
}
