// Modules: SingleChannelBlur

#pragma OPENCL FP_CONTRACT OFF

typedef struct {
    float causal[2], anticausal[2], feedback[2];
} GaussianWeights;

/// One work item blurs one line, a row or a column. The steps count floats. The gains make up for what the recursions
/// miss beyond the ends.
kernel void BlurLines(global const float* source, global float* destination, global const float* gains, int lines,
                      int lineStep, int length, int step, GaussianWeights w) {
    const int line = get_global_id(0);
    if (line >= lines) return;
    source += (long)line * lineStep;
    destination += (long)line * lineStep;

    float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    for (long i = 0; i < length; ++i) {
        const float x = source[i * step];
        const float y = w.causal[0] * x + w.causal[1] * x1 - w.feedback[0] * y1 - w.feedback[1] * y2;
        destination[i * step] = y;
        // In black the recursions would die away through the subnormal numbers, which some devices are slow with.
        x1 = x, y2 = y1, y1 = fabs(y) < 1e-30f ? 0 : y;
    }
    x1 = y1 = y2 = 0;
    for (long i = length - 1; i >= 0; --i) {
        const float y = w.anticausal[0] * x1 + w.anticausal[1] * x2 - w.feedback[0] * y1 - w.feedback[1] * y2;
        destination[i * step] = (destination[i * step] + y) * gains[i];
        x2 = x1, x1 = source[i * step], y2 = y1, y1 = fabs(y) < 1e-30f ? 0 : y;
    }
}
