/*
 * Draws a group's icon, or the default where `name` holds no glyph.
 */
import { DEFAULT_GROUP_ICON } from '../../sdk/data/groups/found-group';
import { glyphOf, Icon } from './icon';

export function GroupIcon({ name }: { name?: string }) {
  return <Icon name={glyphOf(name) ?? DEFAULT_GROUP_ICON} />;
}
