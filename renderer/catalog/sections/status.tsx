/** Samples of the buttons, and of the pills and dots that tell a state. */
import { ArrowRight, BadgeCheck, Pencil, Play, RefreshCw, X, Zap } from 'lucide-react'
import {
  BADGE_VARIANTS,
  Badge,
  type BadgeVariant,
  Button,
  Pill,
  SIGNS,
  Sign,
  type SignState,
  StatusDot,
  StatusPill,
} from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Feeds two places: the design row, and one row of states for each variant. A name added here gets
 * both without further code. The link variant stays out because its row is written by hand; adding
 * it would produce the ids button-link and button-link-disabled a second time.
 */
const BUTTON_VARIANTS = ['primary', 'secondary', 'ghost', 'danger'] as const

/**
 * The plain and the small disabled button in the variant rows have no Spec. For the plain one the
 * design row already holds the id, such as button-primary, and a second Spec would repeat it.
 */
export function Buttons() {
  // The spread copies the four variants and appends "disabled" for this row alone, where it is
  // passed as a variant. In the rows below, disabled is a separate prop on top of a variant, which
  // is why button-disabled and button-primary-disabled are different samples. The const assertion
  // keeps the appended word a literal type.
  return (
    <Stack>
      <Row label="Design (5 variantes)" testId="buttons-design-row">
        {([...BUTTON_VARIANTS, 'disabled'] as const).map(variant => (
          <Spec key={variant} id={`button-${variant}`}>
            <Button variant={variant} icon={Play}>
              Button
            </Button>
          </Spec>
        ))}
      </Row>
      {BUTTON_VARIANTS.map(variant => (
        <Row key={variant} label={variant}>
          <Button variant={variant} icon={Play}>
            Default
          </Button>
          <Spec id={`button-${variant}-no-icon`}>
            <Button variant={variant}>No icon</Button>
          </Spec>
          <Spec id={`button-${variant}-disabled`}>
            <Button variant={variant} icon={Play} disabled>
              Disabled
            </Button>
          </Spec>
          <Spec id={`button-${variant}-loading`}>
            <Button variant={variant} icon={Play} loading>
              Loading
            </Button>
          </Spec>
          <Spec id={`button-${variant}-sm`}>
            <Button variant={variant} size="sm" icon={RefreshCw}>
              Small
            </Button>
          </Spec>
          <Button variant={variant} size="sm" icon={RefreshCw} disabled>
            Small disabled
          </Button>
        </Row>
      ))}
      <Row label="link">
        <Spec id="button-link">
          <Button variant="link">View all</Button>
        </Spec>
        <Button variant="link" icon={Pencil}>
          Rename
        </Button>
        <Spec id="button-link-disabled">
          <Button variant="link" disabled>
            Change pipeline
          </Button>
        </Spec>
      </Row>
      <Row label="ícone à direita">
        <Spec id="button-icon-right">
          <Button variant="ghost" size="sm" iconRight={X}>
            Dismiss
          </Button>
        </Spec>
        <Button variant="primary" iconRight={ArrowRight}>
          Continue
        </Button>
      </Row>
      <p className={styles.remark}>
        Hover, foco (teclado) e pressionado são estados de interação: passe o mouse e use Tab. O teste e2e
        confere hover e foco.
      </p>
    </Stack>
  )
}

/**
 * These go to Badge as status, not as variant, and appear in this order. The list also decides
 * what the row of named variants leaves out.
 */
const STAGE_BADGES = [
  'done',
  'running',
  'failed',
  'interrupted',
  'needs_review',
  'queued',
  'not_started',
] as const
/**
 * What remains of the kit's variants once the stage states are taken out, worked out once when the
 * module loads. A variant added to the kit therefore shows up by itself. Both rows build ids as
 * badge- plus the key, so the filter also prevents duplicates: "failed" matches a stage state and
 * is dropped. Comparing with some avoids includes, which on a list of literals accepts just those
 * literals.
 */
const NAMED_BADGES = (Object.keys(BADGE_VARIANTS) as BadgeVariant[]).filter(
  key => !STAGE_BADGES.some(status => status === key),
)

/**
 * Maps a tone to the word its pill shows; the tone also ends the id, as in pill-accent. The ids
 * pill-sm and pill-mono are taken by the samples written by hand further down.
 */
const PILL_WORDS = {
  accent: 'Selected',
  neutral: 'You',
  success: 'Passed on retry',
  warning: 'Medium',
  danger: 'High',
  outline: 'Reviewer',
} as const

/**
 * Each tone comes with a typical state in words. The pulsing "Live" dot stays outside this table
 * because accent already has its entry, and a record holds one word for a tone.
 */
const DOT_WORDS = {
  success: 'Connected',
  warning: 'Token expires in 2d',
  danger: 'Unreachable',
  accent: 'Running',
  neutral: 'Not connected',
} as const

/**
 * Object.entries types the keys as string, which would no longer fit the tone props. The cast
 * restores the key type K; it is sound as long as the record holds no keys beyond those in its
 * type, as with the two constants used here.
 */
const entries = <K extends string>(record: Record<K, string>) => Object.entries(record) as [K, string][]

/**
 * The stage, pill and dot rows follow the constants above, while the named variants and the signs
 * follow the kit's own tables.
 */
export function Badges() {
  // A sign's id uses the state's key and its caption the kit's label, so rewording a label changes
  // what is read but leaves the id alone. The StatusPill tones are listed on the spot and have no
  // Spec; each shows its tone's name as its label.
  return (
    <Stack>
      <Row label="Estágio (design)" testId="badges-design-row">
        {STAGE_BADGES.map(status => (
          <Spec key={status} id={`badge-${status}`}>
            <Badge status={status} />
          </Spec>
        ))}
      </Row>
      <Row label="Variantes nomeadas">
        {NAMED_BADGES.map(variant => (
          <Spec key={variant} id={`badge-${variant}`} caption={variant}>
            <Badge variant={variant} />
          </Spec>
        ))}
      </Row>
      <Row label="Sinais de linha">
        {(Object.keys(SIGNS) as SignState[]).map(state => (
          <Spec key={state} id={`sign-${state}`} caption={SIGNS[state].label}>
            <Sign state={state} />
          </Spec>
        ))}
      </Row>
      <Row label="StatusPill (tons)">
        {(['success', 'accent', 'warning', 'danger', 'neutral', 'ghost'] as const).map(tone => (
          <StatusPill key={tone} tone={tone} icon={Zap} label={tone} />
        ))}
      </Row>
      <Row label="Pill md">
        {entries(PILL_WORDS).map(([tone, word]) => (
          <Spec key={tone} id={`pill-${tone}`}>
            <Pill tone={tone}>{word}</Pill>
          </Spec>
        ))}
      </Row>
      <Row label="Pill sm / mono / ícone">
        <Spec id="pill-sm">
          <Pill tone="accent" size="sm">
            v2
          </Pill>
        </Spec>
        <Pill size="sm">draft</Pill>
        <Spec id="pill-mono">
          <Pill tone="outline" size="sm" mono>
            VASK
          </Pill>
        </Spec>
        <Pill mono>MCP</Pill>
        <Pill tone="success" icon={BadgeCheck}>
          24 passed
        </Pill>
      </Row>
      <Row label="StatusDot">
        {entries(DOT_WORDS).map(([tone, word]) => (
          <Spec key={tone} id={`status-dot-${tone}`}>
            <StatusDot tone={tone}>{word}</StatusDot>
          </Spec>
        ))}
        <StatusDot tone="accent" pulse>
          Live
        </StatusDot>
      </Row>
    </Stack>
  )
}
