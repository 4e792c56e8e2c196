/** What an MCP server offers: the first few of its tools, and all of them on demand. */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorTool } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import styles from './tool-list.module.css'

/** So many tools are listed until the user wants to see all. */
const FIRST_SHOWN = 4

export function ToolList({ tools }: { tools: ConnectorTool[] }) {
  const [showsAll, setShowsAll] = useState(false)
  return (
    <div className={styles.tools}>
      <p className={styles.count}>{counted(tools.length, 'tool')} available</p>
      <ul className={styles.list}>
        {tools.slice(0, showsAll ? undefined : FIRST_SHOWN).map(({ name, description }) => (
          <li key={name} className={styles.tool}>
            <code className={styles.name}>{name}</code>
            {description && <p className={styles.description}>{description}</p>}
          </li>
        ))}
      </ul>
      {tools.length > FIRST_SHOWN && (
        <Button
          variant="link"
          iconRight={showsAll ? ChevronUp : ChevronDown}
          aria-expanded={showsAll}
          onClick={() => setShowsAll(!showsAll)}
        >
          {showsAll ? 'Show fewer' : `Show all ${tools.length}`}
        </Button>
      )}
    </div>
  )
}
