/** Lets the user choose the tools that a teammate needs for its work. */
import { useId, useState } from 'react'
import { TOOL_CATALOG } from '../../integrations/catalog'
import { chipsFor, useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { Select, ToolChip, ToolChipAdd } from '../../ui/kit'
import { shortToolName } from '../words'
import styles from './new-teammate.module.css'

/**
 * Limits the options in the picker, not how many tools a teammate can have.
 */
const MOST_OFFERED = 12

interface ToolsFieldProps {
  tools: string[]
  onChange: (tools: string[]) => void
}

/**
 * The chosen ids live in the form; only whether the picker is open is kept here.
 */
export function ToolsField({ tools, onChange }: ToolsFieldProps) {
  const id = useId()
  const [isPicking, setIsPicking] = useState(false)
  // Matched to `tools` by index below, so both must keep the same order and length.
  const chips = chipsFor(tools, useToolStatuses())
  // Chosen tools are taken out before the list is cut. When more than 12 are left, picking one
  // lets the thirteenth move up. It also keeps an id from being added twice, which matters because
  // the ids are the chips' keys.
  const offered = TOOL_CATALOG.filter(tool => !tools.includes(tool.id)).slice(0, MOST_OFFERED)
  return (
    <fieldset aria-labelledby={id} className={styles.group}>
      <span id={id} className={styles.label}>
        Tools
      </span>
      <div className={styles.tools}>
        {tools.map((tool, index) => (
          <ToolChip
            key={tool}
            {...chips[index]!}
            label={shortToolName(tool)}
            onRemove={() => onChange(tools.filter(each => each !== tool))}
          />
        ))}
        {isPicking ? (
          <Select
            autoFocus
            aria-label="Pick a tool"
            value=""
            onBlur={() => setIsPicking(false)}
            onChange={event => {
              // The select stays at '', so choosing the placeholder is no change and no empty id
              // gets in here.
              onChange([...tools, event.target.value])
              // Brings back the add button; each further tool needs the picker opened again.
              setIsPicking(false)
            }}
            className={styles.picker}
          >
            <option value="">Pick a tool</option>
            {offered.map(tool => (
              <option key={tool.id} value={tool.id}>
                {tool.name}
              </option>
            ))}
          </Select>
        ) : (
          <ToolChipAdd onClick={() => setIsPicking(true)} />
        )}
      </div>
    </fieldset>
  )
}
