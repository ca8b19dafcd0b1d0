import { DEFAULT_GROUP_ICON } from '../../sdk/data/groups/found-group';
import { Icon } from './icon';

/**
 * A group's own glyph. Its text is another person's, so only the glyph is taken from it: any other
 * class could spread the icon over the whole window.
 */
export function GroupIcon({ name = '' }: { name?: string }) {
  return <Icon name={/\bbi-[a-z0-9-]+/.exec(name)?.[0] ?? DEFAULT_GROUP_ICON} />;
}
