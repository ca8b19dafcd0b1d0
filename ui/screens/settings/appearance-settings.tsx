/*
 * Stacks the colour mode dropdown above the layout picker; neither gets props, so no state is held
 * here.
 */
import { ColorModeDropdown } from '../../components/color-mode-dropdown';
import { LayoutPicker } from '../../components/layout-picker';

export function AppearanceSettings() {
  return (
    <section className="d-grid gap-3">
      <h2 className="h5 mb-0">Appearance</h2>
      <ColorModeDropdown />
      <LayoutPicker />
    </section>
  );
}
