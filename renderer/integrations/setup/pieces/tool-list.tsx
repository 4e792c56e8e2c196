/** What an MCP server offers: the first few of its tools, and all of them on demand. */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorTool } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import styles from './tool-list.module.css'

const FIRST = 4

export function ToolList({ tools }: { tools: ConnectorTool[] }) {
  const [all, setAll] = useState(false)
  return (
    <div className={styles.tools}>
      <p className={styles.count}>{counted(tools.length, 'tool')} available</p>
      <ul className={styles.list}>
        {tools.slice(0, all ? undefined : FIRST).map(({ name, description }) => (
          <li key={name} className={styles.tool}>
            <code className={styles.name}>{name}</code>
            {description && <p className={styles.description}>{description}</p>}
          </li>
        ))}
      </ul>
      {tools.length > FIRST && (
        <Button
          variant="link"
          iconRight={all ? ChevronUp : ChevronDown}
          aria-expanded={all}
          onClick={() => setAll(!all)}
        >
          {all ? 'Show fewer' : `Show all ${tools.length}`}
        </Button>
      )}
    </div>
  )
}
