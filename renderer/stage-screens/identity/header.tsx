/** The head of stage 03: its latest run in a line, its branch, and what its gate waits for. */
import { Clock, FileInput, SquareTerminal } from 'lucide-react'
import type { Lack } from '../../../common/who-can'
import type { Stage03View } from '../../../main/stages/design/identity/records'
import { relativeTime } from '../../ui/format'
import type { HeaderItem } from '../../ui/kit'
import { modelName, StageHead, usePlatformDraws } from '../common'
import { engineName } from './engines'
import { gateOf } from './gate'

type Engine = Stage03View['engine']

interface Header03Props {
  state: Stage03View
  /** Who has worked on the newest run. */
  engine: Engine
  /** What is missing here for the next run, with the brief as it stands on the screen. */
  lacks: readonly Lack[]
}

export function Header03({ state, engine, lacks }: Header03Props) {
  const hasPlatformImages = usePlatformDraws()
  return (
    <StageHead
      view={state}
      worker={engineName(engine)}
      facts={() => meta03(state, engine, hasPlatformImages)}
      gate={context => gateOf(state, { ...context, lacks })}
    />
  )
}

/** "SPEC.md v2", "PRODUCT.md v1": the approved documents that a run designs from. */
export const inputsOf = ({ spec, product }: Pick<Stage03View, 'spec' | 'product'>): string[] =>
  [spec, product].flatMap(file => (file ? `${file.fileName} v${file.currentVersion}` : []))

/** The facts in the head’s line. `hasPlatformImages`: the Plovin Platform draws the logos for agents that can’t. */
function meta03(state: Stage03View, engine: Engine, hasPlatformImages: boolean): (HeaderItem | null)[] {
  const { engineNote, model, checkout, artifacts } = state
  const styleguide = artifacts['styleguide.md']
  const inputs = inputsOf(state)
  const engineDetails = [engineNote, model && `Model: ${modelName(model)}`, checkout && `Runs in ${checkout}`]
  return [
    {
      icon: SquareTerminal,
      label:
        engine === 'chatgpt'
          ? 'ChatGPT via terminal'
          : engineName(engine) + (hasPlatformImages ? ' + Plovin Platform images' : ''),
      title: engineDetails.filter(Boolean).join('\n') || undefined,
    },
    inputs.length ? { icon: FileInput, label: `Inputs: ${inputs.join(' · ')}` } : null,
    styleguide ? { icon: Clock, label: `Generated ${relativeTime(styleguide.updatedAt)}` } : null,
  ]
}
