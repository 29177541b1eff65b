import { PenLine, ScanSearch } from 'lucide-react';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { switchToManualPrompts } from '../form/formActions';
import { isAnalysing } from '../requests/EcommerceSetPendingRequest';
import { lostMessage } from '../requests/guardOlderSetRequests';
import { startSetAnalysis } from '../requests/startSetAnalysis';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { setFormStatus } from '../state/setFormStatus';
import { SET_NOT_OFFERED_MESSAGE, STALE_ANALYSIS_HINT } from '../state/setMessages';
import { Note } from './Note';
import section from './section.module.css';

function selectAnalysis(state: SetDesignerState) {
  const { canAnalyse, isBusy, hasProduct, analysisCountOk, analysisRatioOk } = setFormStatus(state);
  const countHint = analysisCountOk ? '' : SET_NOT_OFFERED_MESSAGE;
  const ratioHint = analysisRatioOk ? countHint : '当前比例暂不支持自动分析，可填写提示词直接生成';
  const runningText = state.phase === 'submitting' ? '提交中' : '分析中';
  return {
    canAnalyse,
    isBusy,
    isStale: state.isStale,
    isInUse: state.analysisId !== '',
    analysisRatioOk,
    hint: hasProduct ? ratioHint || lostMessage(state, 'analysis') : '请先指定至少一张商品图',
    runningText: isAnalysing(state.pending) ? runningText : '',
  };
}

export function SetAnalysis({ designer }: { designer: SetDesigner }) {
  const { canAnalyse, isBusy, isStale, isInUse, analysisRatioOk, hint, runningText } = useSelector(
    designer.store,
    selectAnalysis,
  );
  return (
    <section>
      <h2 className={section.heading}>分析结果 / 提示词编辑区</h2>
      <Note>按套图数量逐张填写提示词即可生成；也可先分析商品图再编辑。</Note>
      <Note tone="warning">{isStale && STALE_ANALYSIS_HINT}</Note>
      <div className={section.buttons}>
        {isInUse && (
          <Button
            size="small"
            icon={PenLine}
            disabled={isBusy}
            onClick={() => switchToManualPrompts(designer)}
          >
            改为手动输入
          </Button>
        )}
        <Button
          size="small"
          icon={ScanSearch}
          // With other settings a new analysis may start beside the running one.
          busy={runningText !== '' && !canAnalyse}
          busyText={runningText}
          disabled={!canAnalyse && (hint || true)}
          onClickCapture={notePress}
          onClick={() => startSetAnalysis(designer)}
        >
          分析商品图
        </Button>
      </div>
      <Note>
        {analysisRatioOk
          ? `分析${settledPrice.note}`
          : '当前比例暂不支持自动分析；仍可填写每张提示词直接生成。'}
      </Note>
    </section>
  );
}
