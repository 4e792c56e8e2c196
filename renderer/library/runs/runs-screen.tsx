/** Every run of every stage. */
import { History } from 'lucide-react'
import { ComingScreen } from '../../ui/app/coming-screen'

export const RunsScreen = () => (
  <ComingScreen name="Runs" icon={History} purpose="Every run of every stage." />
)
