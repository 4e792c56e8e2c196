/** The catalog's sections, in the order of its navigation. */
import type { ComponentType } from 'react'
import { Chips } from './chips'
import { Colors } from './colors'
import { DialogDemo } from './dialog'
import { Forms } from './forms'
import { Navigation } from './navigation'
import { Banners } from './notices'
import { Stage, Stats } from './stage'
import { Badges, Buttons } from './status'
import { DrawerDemo, Surfaces } from './surfaces'
import { TerminalDemo } from './terminal'
import { TypeScale } from './type-scale'

/**
 * What a section has to bring to be listed: its words as plain strings, and the component to draw.
 * The component is stored and not called, so a section's hooks run only once it is rendered.
 */
interface CatalogSection {
  /**
   * Tells sections apart, so it has to differ from the other ids in the list. The words of `title`
   * can be changed without touching it.
   */
  id: string
  title: string
  note: string
  /** `alone` tells whether the section is shown by itself; what starts by it does so only on appearing. */
  Body: ComponentType<{ alone: boolean }>
}

/**
 * The array's order is the order of the navigation, so moving an entry moves the section. A
 * component that takes no props, such as `Navigation` or `Banners`, can stand here as it is,
 * because TypeScript accepts a function that ignores its props. One whose prop has another name
 * than `alone` needs a small wrapper.
 */
export const SECTIONS: CatalogSection[] = [
  {
    id: 'colors',
    title: 'Cores',
    note: 'As 29 variáveis dark do design.pen (mesmos nomes do código) e os tokens novos: overlay, terminal, avatares e fases.',
    Body: Colors,
  },
  {
    id: 'type',
    title: 'Tipografia, raios e sombras',
    note: 'Escala tipográfica (design-system.md §3.3), raios (§5) e sombras (§7). Os valores ao lado são os computados.',
    Body: TypeScale,
  },
  {
    id: 'buttons',
    title: 'Button',
    note: 'Primary, Secondary, Ghost, Danger, Disabled (32 px), sm (24 px) e link; desabilitado e carregando em cada variante.',
    Body: Buttons,
  },
  {
    id: 'badges',
    title: 'Badge, StatusPill, Pill, StatusDot',
    note: 'Os seis estados de estágio, as variantes nomeadas dos reusos e as pílulas.',
    Body: Badges,
  },
  {
    id: 'chips',
    title: 'Tool chip, File chip, Avatar',
    note: 'Ponto success / warning / danger / neutro; chip removível e "Add tool".',
    Body: Chips,
  },
  {
    id: 'navigation',
    title: 'Navegação',
    note: 'Nav item, sub-nav de Settings, marca, barra de título, topbar com breadcrumbs, cabeçalho de página, abas e segmented.',
    Body: Navigation,
  },
  {
    id: 'banners',
    title: 'Banner, InlineAlert, Toast',
    note: 'Offline, back online, info e danger — a descrição trunca e não invade o contador.',
    Body: Banners,
  },
  {
    id: 'forms',
    title: 'Formulários',
    note: 'Field + Input, Select, SearchInput, Textarea (normal, foco, erro, somente leitura, desabilitado), Checkbox, RadioCard e Switch.',
    // Hands `alone` on under the name that `Forms` knows, so the sample takes the keyboard focus
    // only when the section is shown by itself. The wrapper is made once, as the module loads.
    // Made anew on each render, it would count as a new component type, and React would mount the
    // form again and lose what was typed.
    Body: ({ alone }) => <Forms focusDemo={alone} />,
  },
  {
    id: 'surfaces',
    title: 'Card, Panel, KV, Table',
    note: 'Superfícies com borda e raio 6.',
    Body: Surfaces,
  },
  {
    id: 'drawer',
    title: 'Drawer, EmptyState, SettingsSection',
    note: 'Painel lateral de detalhe, estado vazio e seção de Settings.',
    Body: DrawerDemo,
  },
  {
    id: 'stage',
    title: 'StageRunHeader, GateCard, SegmentedProgress',
    note: 'Cabeçalho dos 10 estágios, gate cards por tom e o stepper de segmentos.',
    Body: Stage,
  },
  {
    id: 'stats',
    title: 'ProgressBar e stat tiles',
    note: 'Barra linear por tom; KPI, resumo, contador do gate.',
    Body: Stats,
  },
  {
    id: 'terminal',
    title: 'Terminal, OutputRow, Menu',
    note: 'Console com a paleta term-*, linhas de saída e o menu suspenso (clique em ⋯).',
    Body: TerminalDemo,
  },
  {
    id: 'dialog',
    title: 'Dialog',
    note: 'Overlay, cabeçalho com ícone, corpo, rodapé com nota; foco preso, Esc fecha.',
    // The same kind of wrapper: the dialog starts open only when its section stands alone, so it
    // doesn't cover the others when they are shown together.
    Body: ({ alone }) => <DialogDemo openAtStart={alone} />,
  },
]
