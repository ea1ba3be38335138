// The shared library as a phone gets it: one file, with nothing beside it.
#include <dlfcn.h>
#include <unistd.h>

#include <filesystem>

#include "api/camera.h"

// The type comes from the header through decltype, which doesn't evaluate its operand, so the call
// goes to the loaded library and not to the copy linked into the test.
#define LOADED(name) reinterpret_cast<decltype(&name)>(dlsym(library, #name))

TEST(Library, AloneInAnEmptyFolderItTakesABurst) {
    // Two folders deep, since a host looks for runtimes one folder up too.
    const std::filesystem::path folder = testing::TempDir() + "alone_" + std::to_string(getpid());
    const std::filesystem::path file = folder / "lib64/libnorvale_vesperine.so";
    std::filesystem::create_directories(file.parent_path());
    std::filesystem::copy_file(SHARED_LIBRARY, file);
    // RTLD_NOW resolves every function at once, so a missing one fails here and not in the middle
    // of a burst.
    void* const library = dlopen(file.c_str(), RTLD_NOW);
    // The mapping outlives the file. Deleting before the assertion also cleans up when loading
    // fails.
    std::filesystem::remove_all(folder);
    ASSERT_TRUE(library) << dlerror();

    NightBurst burst = shoot({.size = {320, 240}});
    // The linked code sets the expectation, and the loaded library has to match it exactly.
    const Shot expected = Camera(burst.options.size).take(burst);
    VrlContext* handle = nullptr;
    ASSERT_EQ(LOADED(NOR_VRL_Init)(&handle, 1, burst.options.size.width, burst.options.size.height), ok);
    ASSERT_EQ(LOADED(NOR_VRL_PreProcess)(handle), ok);
    VrlInputImages images = burst.images();
    for (images.frame_index = 0; images.frame_index < images.frame_count; ++images.frame_index)
        EXPECT_EQ(LOADED(NOR_VRL_AddOneInputInfo)(handle, &burst.info[size_t(images.frame_index)], &images), ok);
    cv::Mat1w picture = cv::Mat1w::zeros(burst.options.size);
    // Image 0 becomes the output, which may happen only after the loop has handed over its
    // samples.
    images.images[0].pu8Plane[0] = picture.data;
    __tag_rect crop;
    EXPECT_EQ(LOADED(NOR_VRL_Process)(handle, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr), ok);
    EXPECT_TRUE(same_pixels(picture, expected.picture));
    EXPECT_EQ(LOADED(NOR_VRL_Uninit)(&handle), ok);
}
