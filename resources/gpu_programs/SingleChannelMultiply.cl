// Modules: SingleChannelMultiply

kernel void MultiplyPlanes(global float* data, global const float* weights, int width, int height, int inverted) {
    const int x = get_global_id(0), y = get_global_id(1);
    if (x >= width || y >= height) return;
    const long i = (long)y * width + x;
    data[i] *= inverted ? 1 - weights[i] : weights[i];
}
