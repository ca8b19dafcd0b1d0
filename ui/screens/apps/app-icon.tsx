import { glyphOf, Icon } from '../../components/icon';
import { type AppCatalogEntry, DEFAULT_APP_ICON } from '../../navigation/apps/app-catalog';

export type AppLook = Pick<AppCatalogEntry, 'iconClassName' | 'color'>;

/** An app's glyph on its coloured square. What holds it gives it its size. */
export function AppIcon({ look }: { look: AppLook }) {
  return (
    <span className={`orvel-app-icon orvel-app-color-${look.color}`}>
      <Icon name={glyphOf(look.iconClassName) ?? DEFAULT_APP_ICON} />
    </span>
  );
}
