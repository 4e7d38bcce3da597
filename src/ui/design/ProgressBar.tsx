/** Work whose end is in sight; without a share it only says that work goes on. */

export interface ProgressBarProps {
  label: string;
  /** From 0 to 1, or null while nobody knows. */
  share: number | null;
  /** Beside the label, such as "1,200 of 8,000". */
  detail?: string;
}

export function ProgressBar({ label, share, detail }: ProgressBarProps) {
  const percent = share === null ? undefined : Math.round(Math.min(1, Math.max(0, share)) * 100);
  return (
    <div className={`tavren-progress${share === null ? ' tavren-progress--unknown' : ''}`}>
      <div className="tavren-progress-text">
        <span>{label}</span>
        {detail && <span className="tavren-progress-detail">{detail}</span>}
      </div>
      <div
        className="tavren-progress-track"
        role="progressbar"
        aria-label={label}
        aria-valuenow={percent}
        aria-valuetext={detail}
      >
        <div className="tavren-progress-bar" style={percent === undefined ? undefined : { width: `${percent}%` }} />
      </div>
    </div>
  );
}
