import { Icon } from '../../components/icon';

/** Stands in place of a screen while a package is fetched and built, which can take minutes. */
export function AddingView() {
  return (
    <div className="d-flex flex-column align-items-center gap-3 py-5" role="status">
      <Icon name="bi-box-fill" className="display-5 text-body-secondary" />
      Adding Package
      <div className="progress" style={{ width: 150 }}>
        <div className="progress-bar progress-bar-striped progress-bar-animated w-100" />
      </div>
    </div>
  );
}
