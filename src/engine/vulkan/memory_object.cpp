/*
 * Implements the two tables of functions, one for buffers and one for images, over a shared
 * object. Creation gives an empty object with its table; allocation then makes the Vulkan handle,
 * finds memory for it and binds the two, and an image gets a view as well. Each handle is stored
 * in the object as soon as it exists, so release can clean up after a failure at any step.
 * Mapping, unmapping and the choice of memory are common to both kinds.
 */
#include "engine/vulkan/memory_object.h"

#include <algorithm>
#include <array>
#include <new>

namespace {
constexpr uint32_t largest_object = INT32_MAX;            // bytes: shaders count in signed words

TarnVkMemory* make(const TarnVkMemoryTable& table) {
    // The braces zero every field: release takes a null handle as one that was never made, and a
    // zero layout is VK_IMAGE_LAYOUT_UNDEFINED, in which a new image starts.
    TarnVkMemory* const object = new (std::nothrow) TarnVkMemory{};
    if (object) object->table = &table;
    return object;
}

constexpr VkMemoryPropertyFlags coherent = VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;

// What to look for among the kinds of memory, the best first.
std::array<VkMemoryPropertyFlags, 3> wishes_for(TarnVkHostUse use) {
    constexpr VkMemoryPropertyFlags local = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT,
                                    shared = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT,
                                    cached = VK_MEMORY_PROPERTY_HOST_CACHED_BIT | shared;
    if (use == TarnVkHostUse::none) return {local, local, local};
    // Cached memory that isn't coherent comes second, as map can invalidate it. The last wish is
    // uncached, but Vulkan promises that some kind is both visible and coherent.
    if (use == TarnVkHostUse::reads) return {cached | coherent, cached, shared | coherent};
    // The repeats only fill the array: a kind that was tried once is not tried again.
    return {shared | coherent, shared | coherent, shared | coherent};
}

// The best kind that has room.
VkResult allocate_memory(TarnVkMemory& object, const TarnVkDevice& device, const VkMemoryRequirements& needs,
                         TarnVkHostUse use) {
    constexpr VkMemoryPropertyFlags of_features =         // that the device is opened without
        VK_MEMORY_PROPERTY_PROTECTED_BIT | VK_MEMORY_PROPERTY_DEVICE_COHERENT_BIT_AMD;
    VkPhysicalDeviceMemoryProperties kinds;
    vk.vkGetPhysicalDeviceMemoryProperties(device.physical, &kinds);
    // One bit for each kind that the object may lie in: 0b1011 permits kinds 0, 1 and 3.
    uint32_t untried = needs.memoryTypeBits;
    for (const VkMemoryPropertyFlags wish : wishes_for(use))
        for (uint32_t i = 0; i < kinds.memoryTypeCount; ++i) {
            const VkMemoryPropertyFlags flags = kinds.memoryTypes[i].propertyFlags;
            if (!(untried >> i & 1) || (flags & wish) != wish || flags & of_features) continue;
            // A kind can satisfy several wishes, so it is struck off before the attempt.
            untried &= ~(1u << i);
            // Noted for each attempt, so it ends up describing the kind that succeeded; map relies
            // on it.
            object.is_coherent = flags & coherent;
            const VkMemoryAllocateInfo info = {VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, nullptr, needs.size, i};
            const VkResult result = vk_create(&object.memory, vk.vkAllocateMemory, device.handle, &info, nullptr);
            // Only a full heap sends the search on to the next kind. Success ends it, and so does
            // any other error.
            if (result != VK_ERROR_OUT_OF_DEVICE_MEMORY) return result;
        }
    // Also the answer when no kind matched a wish.
    return VK_ERROR_OUT_OF_DEVICE_MEMORY;
}

void unmap(TarnVkMemory* object, VkDevice device) {
    // Vulkan forbids unmapping what isn't mapped, so the pointer doubles as the mark, and a second
    // call does nothing.
    if (object->host) vk.vkUnmapMemory(device, object->memory);
    object->host = nullptr;
}

// All of it: a part would have to end where the device's cache lines do.
void* map(TarnVkMemory* object, VkDevice device) {
    // A reference, so that the unmap after a failed invalidation also turns the returned pointer
    // into null.
    void*& host = object->host;
    // A mapping that is still open is used again, so nested calls get the same pointer, and the
    // first unmap ends it for all.
    if (!host && vk.vkMapMemory(device, object->memory, 0, VK_WHOLE_SIZE, 0, &host)) host = nullptr;
    const VkMappedMemoryRange all = {VK_STRUCTURE_TYPE_MAPPED_MEMORY_RANGE, nullptr, object->memory, 0, VK_WHOLE_SIZE};
    // Done on every call, even for an open mapping: otherwise the host could read stale bytes from
    // its cache after the device has written.
    if (host && !object->is_coherent && vk.vkInvalidateMappedMemoryRanges(device, 1, &all)) unmap(object, device);
    return host;
}

void free_object(TarnVkMemory* object, VkDevice device) {
    // Freeing also ends a mapping that is still open, so release needs no unmap before it.
    if (object->memory) vk.vkFreeMemory(device, object->memory, nullptr);
    delete object;
}

TarnVkMemory* tarn_vk_buffer_new() { return make(tarn_vk_buffer_table); }

VkResult tarn_vk_buffer_allocate(TarnVkMemory* object, const TarnVkDevice& device, const TarnVkAllocation& wanted) {
    const uint32_t size = capped_product(wanted.extent.x, wanted.extent.y, wanted.extent.z, wanted.element_size);
    // Vulkan allows no buffer of zero bytes, so an empty extent fails here too.
    if (!size || size > std::min(device.max_buffer_size, largest_object)) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
    auto info = vk_record<VkBufferCreateInfo>(VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO);
    // The size asked for, such as 480 bytes for 5 × 3 × 8 floats. The memory behind it may be
    // larger, as needs.size includes what the device adds.
    info.size = object->size = size;
    info.usage =
        VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT | VK_BUFFER_USAGE_STORAGE_BUFFER_BIT;
    if (const VkResult result = vk_create(&object->buffer, vk.vkCreateBuffer, device.handle, &info, nullptr))
        return result;
    VkMemoryRequirements needs;
    vk.vkGetBufferMemoryRequirements(device.handle, object->buffer, &needs);
    if (const VkResult result = allocate_memory(*object, device, needs, wanted.host_use)) return result;
    return vk.vkBindBufferMemory(device.handle, object->buffer, object->memory, 0);
}

constexpr auto tarn_vk_buffer_map = map;
constexpr auto tarn_vk_buffer_unmap = unmap;

void tarn_vk_buffer_release(TarnVkMemory* object, VkDevice device) {
    // The buffer goes before the memory it is bound to. The device must have finished with both.
    if (object->buffer) vk.vkDestroyBuffer(device, object->buffer, nullptr);
    free_object(object, device);
}

void tarn_vk_buffer_set_usage(TarnVkMemory* object, TarnVkUsage usage) {
    // Constant counts as read here, since buffers have no kind of their own for it.
    if (usage == TarnVkUsage::written) object->kind = TarnVkBindingKind::buffer_written;
    else if (usage < TarnVkUsage::written) object->kind = TarnVkBindingKind::buffer_read;
}

TarnVkMemory* tarn_vk_image_new() { return make(tarn_vk_image_table); }

VkResult tarn_vk_image_allocate(TarnVkMemory* object, const TarnVkDevice& device, const TarnVkAllocation& wanted) {
    constexpr VkImageType types[] = {VK_IMAGE_TYPE_1D, VK_IMAGE_TYPE_2D, VK_IMAGE_TYPE_3D};
    constexpr VkImageViewType view_types[] = {VK_IMAGE_VIEW_TYPE_1D, VK_IMAGE_VIEW_TYPE_2D, VK_IMAGE_VIEW_TYPE_3D};
    // Anything but 2 or 3 counts as one axis, which also keeps the index into the tables above
    // within bounds.
    const uint32_t axes = wanted.dimensionality == 2 || wanted.dimensionality == 3 ? wanted.dimensionality : 1;
    const uint32_t edge = device.max_image_dim[axes - 1];
    const TarnVkSize extent = wanted.extent;
    // Used for the check alone: the size field of an image stays zero.
    const uint32_t size = capped_product(extent.x, extent.y, extent.z, vk_lanes, wanted.element_size);
    if (!object->format) return VK_ERROR_FORMAT_NOT_SUPPORTED;
    // An axis that the image doesn't have must be 1, so a 2-D image of 640 × 480 × 2 is refused
    // instead of losing a slice.
    if (!size || size > largest_object || !extent.fits({edge, axes > 1 ? edge : 1, axes > 2 ? edge : 1}))
        return VK_ERROR_OUT_OF_DEVICE_MEMORY;
    object->dimensionality = axes;
    object->extent = extent;

    auto info = vk_record<VkImageCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO);
    info.imageType = types[axes - 1];
    info.format = object->format;
    info.extent = {extent.x, extent.y, extent.z};
    info.mipLevels = info.arrayLayers = 1;
    info.samples = VK_SAMPLE_COUNT_1_BIT;
    // The device picks the order of the texels, so the host can't read them by mapping; they are
    // copied through a buffer.
    info.tiling = VK_IMAGE_TILING_OPTIMAL;
    info.usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT |
                 VK_IMAGE_USAGE_STORAGE_BIT;
    if (const VkResult result = vk_create(&object->image, vk.vkCreateImage, device.handle, &info, nullptr))
        return result;
    VkMemoryRequirements needs;
    vk.vkGetImageMemoryRequirements(device.handle, object->image, &needs);
    if (const VkResult result = allocate_memory(*object, device, needs, wanted.host_use)) return result;
    // Binding has to come before the view, which Vulkan only makes for an image that has memory.
    if (const VkResult result = vk.vkBindImageMemory(device.handle, object->image, object->memory, 0)) return result;

    auto view = vk_record<VkImageViewCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO);
    view.image = object->image;
    view.viewType = view_types[axes - 1];
    view.format = object->format;
    // The one mip level and the one layer that the image was created with.
    view.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
    return vk_create(&object->view, vk.vkCreateImageView, device.handle, &view, nullptr);
}

constexpr auto tarn_vk_image_map = map;
constexpr auto tarn_vk_image_unmap = unmap;

void tarn_vk_image_release(TarnVkMemory* object, VkDevice device) {
    // In the reverse order of creation: the view refers to the image, and the image to the memory.
    if (object->view) vk.vkDestroyImageView(device, object->view, nullptr);
    if (object->image) vk.vkDestroyImage(device, object->image, nullptr);
    free_object(object, device);
}

void tarn_vk_image_set_usage(TarnVkMemory* object, TarnVkUsage usage) {
    // An image has a kind for each usage, and a usage outside these three leaves the old one.
    // Until the first call the kind is zero, which is buffer_read, so an image has to be marked
    // before it is bound.
    if (usage == TarnVkUsage::constant) object->kind = TarnVkBindingKind::image_constant;
    else if (usage == TarnVkUsage::read) object->kind = TarnVkBindingKind::image_read;
    else if (usage == TarnVkUsage::written) object->kind = TarnVkBindingKind::image_written;
}
}

// The order must be that of the struct's members. Unmap and release have the same type, so
// swapping them would still compile.
const TarnVkMemoryTable tarn_vk_buffer_table = {tarn_vk_buffer_new,   tarn_vk_buffer_allocate, tarn_vk_buffer_map,
                                                tarn_vk_buffer_unmap, tarn_vk_buffer_release, tarn_vk_buffer_set_usage};
const TarnVkMemoryTable tarn_vk_image_table = {tarn_vk_image_new,   tarn_vk_image_allocate, tarn_vk_image_map,
                                               tarn_vk_image_unmap, tarn_vk_image_release,  tarn_vk_image_set_usage};
