import { tag } from '../../kit/figures'

/** Stands in the head of a screen whose records colleagues don't see, as this device alone keeps them. */
export const onlyHere = () => tag('仅本机', 'amber')
