import { ColorModeDropdown } from '../../components/color-mode-dropdown';
import { LayoutPicker } from '../../components/layout-picker';

/** How the window looks on this device. */
export function AppearanceSettings() {
  return (
    <section className="p-2">
      <h2 className="h5 mb-3">Appearance</h2>
      <div className="d-flex flex-wrap gap-2">
        <ColorModeDropdown />
        <LayoutPicker />
      </div>
    </section>
  );
}
