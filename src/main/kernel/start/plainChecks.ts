/**
 * Most of what is checked is checked once: code made for it would take longer than it saves. A schema asks when it is made, so
 * this has to be imported before all that have one.
 */
import { z } from 'zod'

z.config({ jitless: true })
