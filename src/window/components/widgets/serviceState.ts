/** The states of a backend that have a colour of their own. */
export type ServiceState = 'running' | 'failed' | 'absent' | 'ready' | 'busy' | 'other'
