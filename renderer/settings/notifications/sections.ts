/** The switches of the notification settings, in their order. */
import {
  ArrowLeftRight,
  AtSign,
  Bell,
  Bot,
  CircleCheck,
  CirclePause,
  CircleX,
  Hand,
  KeyRound,
  MessageSquare,
  Rocket,
  Unplug,
  Volume2,
} from 'lucide-react'
import type { NotificationPref } from '../../../main/team/records'
import { OS } from '../../ui/format'
import type { KitIcon } from '../../ui/kit'

/**
 * One switch with its texts. All the fields are required, so a row without an icon or a
 * description fails the type check and can't leave a gap in the list.
 */
interface PrefLine {
  /**
   * Names the preference that the row stands for. The type comes from the main process, so a key
   * that is renamed there stops this list from compiling. It is a type import, so no code of the
   * main process gets into the renderer with it.
   */
  key: NotificationPref
  /**
   * The component itself, not a drawn element: the rows hold Bell, not <Bell />. Whoever draws the
   * row decides on size and style.
   */
  icon: KitIcon
  title: string
  description: string
}

/**
 * Each key stands in one row only, so no two switches here share a preference. The type checks
 * that a key exists, but not that every preference has a row: one that is added to
 * NotificationPref has to be added here by hand. The texts are plain strings made once, when the
 * module is loaded. That holds for the description of Tools, too, which puts in the name of the
 * device from OS.thisDevice, so a later change of that value would not show.
 */
export const SECTIONS: { title: string; description: string; rows: PrefLine[] }[] = [
  {
    title: 'Desktop',
    description: 'System notifications and sound on this computer.',
    rows: [
      {
        key: 'desktop',
        icon: Bell,
        title: 'Desktop notifications',
        description: 'Show a system notification even when the app is in the background.',
      },
      {
        key: 'sound',
        icon: Volume2,
        title: 'Notification sound',
        description: 'Play the app sound when a new alert arrives.',
      },
    ],
  },
  {
    title: 'Messages',
    description: 'Team conversations and when someone mentions you.',
    rows: [
      {
        key: 'teamMessages',
        icon: MessageSquare,
        title: 'Team messages',
        description: 'When a teammate sends a message in Team › Messages.',
      },
      {
        key: 'mentions',
        icon: AtSign,
        title: 'Mentions',
        description: 'When someone mentions you in a conversation.',
      },
    ],
  },
  {
    title: 'Pipeline',
    description: 'Stage completions, failures, deploys and runs waiting on you.',
    rows: [
      {
        key: 'stageCompleted',
        icon: CircleCheck,
        title: 'Stage completed',
        description: 'When a pipeline stage finishes successfully.',
      },
      {
        key: 'stageFailed',
        icon: CircleX,
        title: 'Stage failed',
        description: 'When a stage fails or needs review.',
      },
      {
        key: 'waitingOnYou',
        icon: CirclePause,
        title: 'Waiting on you',
        description: 'When a run pauses for your approval or input.',
      },
      {
        key: 'deployments',
        icon: Rocket,
        title: 'Deployments',
        description: 'When a test or production deploy starts or finishes.',
      },
    ],
  },
  {
    title: 'Agentic teammates',
    description: 'Talk replies, handoffs and when a teammate needs you to decide.',
    rows: [
      {
        key: 'teammateReplies',
        icon: Bot,
        title: 'Teammate replies',
        description: 'When an agentic teammate replies in Talk.',
      },
      {
        key: 'waitingOnHuman',
        icon: Hand,
        title: 'Waiting on a human',
        description: 'When a teammate needs you to decide or signal.',
      },
      {
        key: 'handoffs',
        icon: ArrowLeftRight,
        title: 'Handoffs',
        description: 'When a teammate hands work to you or another agent.',
      },
    ],
  },
  {
    title: 'Tools',
    description: `Connected tools and coding-agent limits on ${OS.thisDevice}.`,
    rows: [
      {
        key: 'tokenExpiry',
        icon: KeyRound,
        title: 'Token expiry',
        description: 'When a connected tool token is about to expire.',
      },
      {
        key: 'harnessFallback',
        icon: Unplug,
        title: 'Harness fallback',
        description: 'When Claude Code or ChatGPT hits a limit and the run continues on Plovin.',
      },
    ],
  },
]
